import '../call-marks.css';
import { isCallOpen } from '../../../../common/calls/call-state.ts';
import { Button } from '../../controls/button.tsx';
import { classes } from '../../controls/classes.ts';
import { Icon } from '../../controls/icon.tsx';
import { chatsById } from '../../data/chats/chat-store.ts';
import { compactLayout } from '../../foundation/layout.ts';
import { isVoiceActive } from '../../voice/talk/talk-state.ts';
import { canEnterCalls, joinOrStartCall } from '../enter/enter-call.ts';
import { hasSeveralPeople } from '../labels/call-members.ts';
import { nameOfCall } from '../labels/name-of-call.ts';
import { acceptCall } from '../layers/answer-ring.ts';
import type { CalledChat } from '../recent/calls-by-day.ts';
import { liveCallIn, openCallView } from '../state/call-store.ts';
import { CallChatButton, CallRow } from './call-row.tsx';
import { openCall } from './calls-page-actions.ts';

export function CallEntry({ entry }: { entry: CalledChat }) {
  const { conversationId, variant, last, count, state, line, incoming, unseen } = entry;
  const chat = chatsById.get(conversationId);
  const title = nameOfCall(chat, last.agents, last.title || undefined);
  const isLive = isCallOpen(state);
  const { members, device = last.devices?.join(', ') } = liveCallIn(conversationId) ?? {};
  const isPlaced = state === 'running' && !compactLayout.value && !hasSeveralPeople(members);
  const place = isPlaced && device ? ` · on ${device}` : '';
  return (
    <CallRow
      chatId={conversationId}
      chat={chat}
      title={title}
      count={count > 1 ? String(count) : undefined}
      messageId={last.itemId}
      unseen={unseen}
      second={variant === 'bar'}
      line={
        <span class={classes('line ellipsis', state === 'missed' && 'toned tone-error')}>
          {isLive ? <i class="live-mark" /> : <Icon name={incoming ? 'phone-incoming' : 'phone-outgoing'} size={14} />}
          <span class="ellipsis">{line + place}</span>
        </span>
      }
      actions={<EntryAction entry={entry} title={title} />}
    />
  );
}

function EntryAction({ entry: { conversationId, last, state }, title }: { entry: CalledChat; title: string }) {
  const live = liveCallIn(conversationId);
  if (state === 'ringing' && live?.state === 'ringing' && canEnterCalls())
    return (
      <Button variant="primary" onClick={() => acceptCall(live)}>
        Accept
      </Button>
    );
  if (state !== 'running') return <CallChatButton again chat={chatsById.get(conversationId)} title={title} />;
  if (isVoiceActive(conversationId))
    return (
      <Button
        onClick={() => {
          openCallView.value = last.callId;
          openCall(conversationId, last.itemId);
        }}
      >
        Open
      </Button>
    );
  if (!canEnterCalls()) return null;
  return <Button onClick={() => joinOrStartCall(conversationId, live?.callId ?? last.callId)}>Join</Button>;
}
