import './calls-page.css';
import '../call-marks.css';
import { useEffect, useState } from 'preact/hooks';
import { isCallOpen } from '../../../../common/calls/call-state.ts';
import { listPart, type Part } from '../../../../common/list-part.ts';
import type { RecentCall } from '../../../../common/methods/calls.ts';
import { minuteMs, secondMs } from '../../../../common/time/durations.ts';
import { Button } from '../../controls/button.tsx';
import { classes } from '../../controls/classes.ts';
import { EmptyState } from '../../controls/empty-state.tsx';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { Icon } from '../../controls/icon.tsx';
import { ListHeading } from '../../controls/layout/list-row.tsx';
import { MoreButton } from '../../controls/more-button.tsx';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { useNow } from '../../controls/use-now.ts';
import { rowPreview } from '../../conversation/chat-list/row-preview.ts';
import { type Chat, chatList, chatsById } from '../../data/chats/chat-store.ts';
import { chatTitle } from '../../data/chats/chat-title.ts';
import { firstOf } from '../../data/load/first-of.ts';
import { storeLoaded } from '../../data/load/store-state.ts';
import { compactLayout } from '../../foundation/layout.ts';
import { needsHttps } from '../../foundation/link/needs-https.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { isPersonHere } from '../../foundation/person-here.ts';
import { canStartChats } from '../../frame/overlays/overlays.ts';
import { isVoiceActive } from '../../voice/talk/talk-state.ts';
import { canEnterCalls, chatCallable, joinOrStartCall, moveCallHere } from '../enter/enter-call.ts';
import { hasSeveralPeople, membersLine } from '../labels/call-members.ts';
import { nameOfCall } from '../labels/name-of-call.ts';
import { acceptCall } from '../layers/answer-ring.ts';
import { directChatsWithoutCalls, roomsForCalls } from '../recent/call-chats.ts';
import { type CalledChat, recentByDay } from '../recent/calls-by-day.ts';
import {
  callsSeenAt,
  markCallsSeen,
  recentCallList,
  recentCallsNote,
  reloadRecentCalls,
} from '../recent/recent-calls.ts';
import { CallSheet } from '../sheet/call-sheet.tsx';
import { liveCallIn, liveCalls, openCallView } from '../state/call-store.ts';
import { CallChatButton, CallRow } from './call-row.tsx';
import { callSearch, newCallAnchor, toggleNewCall } from './calls-header.tsx';
import { createRoom, openCall } from './calls-page-actions.ts';

export function CallsPage() {
  const now = useNow(liveCalls.items.value.length > 0 ? secondMs : minuteMs);
  // What was missed stays marked until the next visit.
  const [seenAt] = useState(() => callsSeenAt.peek());
  const { recent, error, showMore } = useLongerList();
  useEffect(() => {
    void reloadRecentCalls();
    return () => {
      callSearch.value = { open: false, query: '' };
      newCallAnchor.value = null;
    };
  }, []);
  const isHere = isPersonHere();
  useEffect(() => {
    if (isHere) markCallsSeen();
  }, [isHere, recent]);

  const query = callSearch.value.query.trim();
  const titleOf = (id: string, last: RecentCall) => nameOfCall(chatsById.get(id), last.agents, last.title);
  const days = recentByDay(recent ?? [], (id) => chatsById.get(id), now, { title: titleOf, query, seenAt });
  const wanted = { query, title: chatTitle };
  const rooms = roomsForCalls(chatList.value, wanted);
  const uncalled = recent ? directChatsWithoutCalls(chatList.value, recent, wanted) : [];
  const isWhole = !showMore && !recentCallsNote.value;
  const uncalledTitle = isWhole ? 'Not called yet' : 'Not called lately';
  const isNothing = days.length + rooms.length + uncalled.length === 0;
  const isRead = recent !== undefined && storeLoaded.value;
  const isEmpty = isNothing && isRead;

  return (
    <nav class="calls-page" aria-label="Calls">
      <section aria-label="Rooms">
        <header>
          <ListHeading>Rooms</ListHeading>
          {canStartChats() && (
            <Button variant="ghost" onClick={createRoom}>
              + New room
            </Button>
          )}
        </header>
        <ul>
          {rooms.map((chat) => (
            <RoomEntry key={chat.id} chat={chat} />
          ))}
        </ul>
      </section>
      {(!recent || (isNothing && !isRead)) && <EmptyState>Loading…</EmptyState>}
      {!isSecureContext && <p role="status">{needsHttps('Calling')}</p>}
      {recentCallsNote.value && <p role="status">{recentCallsNote.value}</p>}
      {isEmpty && query && <EmptyState>{`No ${isWhole ? '' : 'recent '}calls with “${query}”`}</EmptyState>}
      {isEmpty && !query && isWhole && <NoCalls />}
      {days.map(({ title, entries }) => (
        <section key={title} aria-label={title}>
          <ListHeading>{title}</ListHeading>
          <ul>
            {entries.map((entry) => (
              <CallEntry key={entry.conversationId} entry={entry} />
            ))}
          </ul>
        </section>
      ))}
      {error && <EmptyState>{error}</EmptyState>}
      {showMore && <MoreButton onClick={showMore} />}
      {uncalled.length > 0 && (
        <section aria-label={uncalledTitle}>
          <ListHeading>{uncalledTitle}</ListHeading>
          <ul>
            {uncalled.map((chat) => (
              <UncalledEntry key={chat.id} chat={chat} />
            ))}
          </ul>
        </section>
      )}
      <CallSheet
        wholeSystem
        open={newCallAnchor.value !== null}
        anchor={newCallAnchor.value}
        onClose={() => (newCallAnchor.value = null)}
      />
    </nav>
  );
}

const atOnce = 99;

/** The page holds a hundred calls, of which the last one only tells that there are more. */
function useLongerList() {
  const [count, setCount] = useState(atOnce);
  const held = recentCallList.value;
  const read = (part: Part) => rpc.call('calls.recent', part).then(({ calls }) => calls);
  const longer = useLoad(
    async () => (count > atOnce ? firstOf(read, count, atOnce + 1, ({ itemId }) => itemId) : undefined),
    [],
  );
  useEffect(() => void (count > atOnce && longer.reload()), [count, held]);
  const { items, more } = longer.data ?? listPart(held ?? [], atOnce);
  return { recent: held && items, error: longer.error, showMore: more && (() => setCount(count + atOnce)) };
}

function UncalledEntry({ chat }: { chat: Chat }) {
  const title = chatTitle(chat);
  const preview = rowPreview(chat, false).text;
  return (
    <CallRow
      chatId={chat.id}
      chat={chat}
      title={title}
      line={preview && <span class="ellipsis">{preview}</span>}
      actions={<CallChatButton chat={chat} title={title} />}
    />
  );
}

function NoCalls() {
  return (
    <div class="no-calls">
      <Icon name="phone" size={24} />
      <b>No calls yet</b>
      <small>{canEnterCalls() && 'Tap the phone in any chat to call. '}Every call shows up here.</small>
      {canEnterCalls() && <Button onClick={toggleNewCall}>New call</Button>}
    </div>
  );
}

function CallEntry({ entry }: { entry: CalledChat }) {
  const { conversationId, variant, last, count, state, line, reason, incoming, unseen } = entry;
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
      reason={reason}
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

function RoomEntry({ chat }: { chat: Chat }) {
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
