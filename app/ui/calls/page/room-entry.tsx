import { Button } from '../../controls/button.tsx';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import type { Chat } from '../../data/chats/chat-store.ts';
import { chatTitle } from '../../data/chats/chat-title.ts';
import { isVoiceActive } from '../../voice/talk/talk-state.ts';
import { chatCallable, joinOrStartCall, moveCallHere } from '../enter/enter-call.ts';
import { membersLine } from '../labels/call-members.ts';
import { liveCallIn, openCallView } from '../state/call-store.ts';
import { CallRow } from './call-row.tsx';
import { openCall } from './calls-page-actions.ts';

export function RoomEntry({ chat }: { chat: Chat }) {
  const live = liveCallIn(chat.id);
  const call = live?.state === 'running' ? live : undefined;
  const isHere = call !== undefined && isVoiceActive(chat.id);
  const canJoin = !isHere && chatCallable(chat);

  function open(): void {
    openCallView.value = call?.callId;
    openCall(chat.id);
  }

  const join = () => runOrNotify(() => joinOrStartCall(chat.id, live?.callId), 'Call not started');

  return (
    <CallRow
      chatId={chat.id}
      chat={chat}
      title={chatTitle(chat)}
      count={chat.unread > 0 ? `${chat.unread} unread` : undefined}
      line={<span class="ellipsis">{call ? membersLine(call.members) || 'In call' : 'No one in call'}</span>}
      below={canJoin && call?.move}
      actions={
        <>
          {isHere && <Button onClick={open}>Open</Button>}
          {canJoin && (
            <Button variant={call ? 'primary' : 'secondary'} onClick={join}>
              Join
            </Button>
          )}
          {canJoin && call?.move && <Button onClick={() => moveCallHere(chat.id, call.callId)}>Move call here</Button>}
        </>
      }
    />
  );
}
