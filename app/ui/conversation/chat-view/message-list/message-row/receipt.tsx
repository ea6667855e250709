import type { LineReceipt } from '../../../../../../common/chats/method-answers.ts';
import { humanId } from '../../../../../../common/ids.ts';
import type { Member } from '../../../../../../common/records/conversation.ts';
import { Icon } from '../../../../controls/icon.tsx';
import type { IconName } from '../../../../controls/icon-names.ts';
import { activeMembers } from '../../../../data/chats/chat-members.ts';
import { chatsById } from '../../../../data/chats/chat-store.ts';
import { companyIsAway } from '../../../../data/company-pcs.ts';
import { isSending, type Line } from '../../../../data/lines/line.ts';
import { systemInfo } from '../../../../data/load/store-state.ts';
import { activeAgentsById } from '../../../../data/organisation.ts';
import { waitWords } from '../../../../data/wait-words.ts';

type ReceiptState = 'transcribing' | 'sending' | 'waiting' | 'sent' | 'delivered' | 'seen';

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
  const isHere = state === 'sent' && chat?.ofCompany && !held?.on.length && companyIsAway.value;
  const waits = isHere ? waitWords.get()?.waitText('companyAway') : undefined;
  const { name, title } = waits ? { name: 'clock' as const, title: waits } : marks[state];
  return (
    <Icon class={state} size={14} name={name} title={held?.on.length ? `${title} · on ${held.on.join(', ')}` : title} />
  );
}

function livesOnThisPc(agentId: string): boolean {
  const agent = activeAgentsById.value.get(agentId);
  const thisPc = systemInfo.value?.deviceId;
  return agent !== undefined && thisPc !== undefined && (agent.deviceId ?? thisPc) === thisPc;
}

/** How far one of the person's own lines has come. Agents at home on this PC have it; of others, `reached` tells. */
export function receiptState(
  line: Line,
  members: readonly Member[],
  livesHere: (id: string) => boolean,
  reached: readonly string[] = [],
): ReceiptState {
  if (isSending(line)) return line.meta.pending ?? 'sending';
  const { mentions, seq } = line;
  const readers = members.filter(
    ({ memberId }) => memberId !== humanId && (mentions.length === 0 || mentions.includes(memberId)),
  );
  if (readers.length === 0 || !readers.every(({ memberId }) => livesHere(memberId) || reached.includes(memberId)))
    return 'sent';
  if (!readers.every(({ memberId }) => livesHere(memberId))) return 'delivered';
  const hasRead = ({ readSeq }: Member) => readSeq >= seq;
  return (mentions.length > 0 ? readers.every(hasRead) : readers.some(hasRead)) ? 'seen' : 'delivered';
}
