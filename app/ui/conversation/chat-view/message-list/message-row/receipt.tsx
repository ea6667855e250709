import type { LineReceipt } from '../../../../../../common/chats/answers.ts';
import { Icon } from '../../../../controls/icon.tsx';
import type { IconName } from '../../../../controls/icon-names.ts';
import { activeMembers } from '../../../../data/chats/chat-members.ts';
import { chatsById } from '../../../../data/chats/chat-store.ts';
import type { Line } from '../../../../data/lines/line.ts';
import { systemInfo } from '../../../../data/load/store-state.ts';
import { activeAgentsById } from '../../../../data/organisation.ts';
import { type ReceiptState, receiptState } from './receipt-state.ts';

const marks: Record<ReceiptState, { name: IconName; title: string }> = {
  transcribing: { name: 'clock', title: 'Transcribing…' },
  sending: { name: 'clock', title: 'Sending…' },
  waiting: { name: 'clock', title: 'Sending – goes by itself as soon as a device answers' },
  sent: { name: 'check', title: 'Sent – stored on the connected device' },
  delivered: { name: 'checks', title: 'Delivered – it is on the device of everyone it is for' },
  seen: { name: 'checks', title: 'Seen – the agent had it in its model call' },
};

export function Receipt({ message, held }: { message: Line; held?: LineReceipt }) {
  const chat = chatsById.get(message.conversationId);
  const state = receiptState(message, chat ? activeMembers(chat) : [], livesOnThisPc, held?.members);
  const { name, title } = marks[state];
  return (
    <Icon class={state} size={14} name={name} title={held?.on.length ? `${title} · on ${held.on.join(', ')}` : title} />
  );
}

function livesOnThisPc(agentId: string): boolean {
  const agent = activeAgentsById.value.get(agentId);
  const thisPc = systemInfo.value?.deviceId;
  return agent !== undefined && thisPc !== undefined && (agent.deviceId ?? thisPc) === thisPc;
}
