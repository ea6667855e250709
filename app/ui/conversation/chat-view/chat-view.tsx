import type { ComponentChildren } from 'preact';
import { errorText } from '../../../../common/errors.ts';
import { classes } from '../../controls/classes.ts';
import { useFileDrop } from '../../controls/hooks/use-file-drop.ts';
import { lazyView } from '../../controls/lazy.tsx';
import { listen } from '../../controls/listen.ts';
import { liveDataShown } from '../../data/load/store-state.ts';
import { chatsWithArea } from '../../foundation/chat-area.ts';
import { chatPanel } from '../../foundation/page-signals.ts';
import { AskStrip } from '../ask-strip/ask-strip.tsx';
import { attachFiles } from './composer/attach-files.ts';
import './chat-view.css';
import { useEffect, useRef, useState } from 'preact/hooks';
import { Centered, EmptyState } from '../../controls/empty-state.tsx';
import { toastError } from '../../controls/notices/toasts.ts';
import { Spinner } from '../../controls/spinner.tsx';
import { endOfChat } from '../../data/chats/chat-ended.ts';
import { type Chat, chatsById, getChat } from '../../data/chats/chat-store.ts';
import { chatTitle } from '../../data/chats/chat-title.ts';
import { linesLoaded, linesOf, loadLinesOnce, markChatRead } from '../../data/lines/lines-store.ts';
import { storeLoaded } from '../../data/load/store-state.ts';
import { leftInChat, runsInChat } from '../../data/organisation.ts';
import { compactLayout } from '../../foundation/layout.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { isPersonHere } from '../../foundation/person-here.ts';
import { ChatHeader } from './chat-header.tsx';
import { Composer } from './composer/composer.tsx';
import { focusComposer } from './composer/focus-composer.ts';
import { MessageList } from './message-list/message-list.tsx';
import { unreadStart } from './message-list/unread-divider.ts';

const MailNote = lazyView(async () => (await import('./mail-note.tsx')).MailNote);
const LazyDetails = lazyView(async () => (await import('./details/chat-details-panel.tsx')).ChatDetailsPanel);
const LazyLiveBar = lazyView(async () => (await import('./live-bar/live-bar.tsx')).LiveBar);
const LazyWatchedCall = lazyView(async () => (await import('../../calls/watch/watched-call.tsx')).WatchedCall);
const LazyTabsArea = lazyView(async () => (await import('./chat-tabs-area.tsx')).ChatTabsArea);

interface ChatViewProps {
  conversationId: string;
  /** Stands above the lines, unless the details are open. */
  lead?: ComponentChildren;
}

export function ChatView({ conversationId, lead }: ChatViewProps) {
  const chat = chatsById.get(conversationId);
  return (
    <>
      <ChatHeader chat={chat} />
      {chat ? (
        <div class="chat-body">
          <div class="chat-split">
            <ChatColumn chat={chat} lead={lead} />
            {compactLayout.value && chatsWithArea.value.includes(chat.id) && <LazyTabsArea />}
          </div>
          {chatPanel.value && <LazyDetails chat={chat} />}
        </div>
      ) : (
        <MissingChat conversationId={conversationId} />
      )}
    </>
  );
}

function ChatColumn({ chat, lead }: { chat: Chat; lead: ComponentChildren }) {
  const start = useUnreadStart(chat);
  const loading = useLinesLoad(chat.id);
  useMarkRead(chat, loading);
  const ended = endOfChat(chat);
  const canWrite = canCall('messages.send') && !ended;
  // A file that missed the composer would replace the page.
  const {
    over,
    handlers: { onPaste: _, ...drag },
  } = useFileDrop((files) => {
    void attachFiles(chat.id, files);
    focusComposer(chat.id);
  });
  return (
    <section class={classes('chat-column', over && 'drop-target')} aria-label={chatTitle(chat)} {...(canWrite && drag)}>
      <MailNote chat={chat} />
      {!chatPanel.value && lead}
      <MessageList conversationId={chat.id} loading={loading} start={start} />
      <div class="chat-foot">
        <AskStrip chatId={chat.id} />
        {canCall('calls.live') && !canCall('calls.start') && <LazyWatchedCall chatId={chat.id} />}
        {(runsInChat(chat.id).length > 0 || leftInChat(chat.id).length > 0) && <LazyLiveBar chatId={chat.id} />}
        {canWrite && <Composer chat={chat} />}
        {ended && <p class="chat-ended">{ended}</p>}
      </div>
    </section>
  );
}

function MissingChat({ conversationId }: { conversationId: string }) {
  const [problem, setProblem] = useState<string>();
  const ready = rpc.isOpen && storeLoaded.value;
  useEffect(() => {
    setProblem(undefined);
    if (ready)
      getChat(conversationId).then(
        (chat) => chat || setProblem('This chat is no longer available.'),
        (error) => setProblem(errorText(error)),
      );
  }, [conversationId, ready]);
  return <Centered>{problem ? <EmptyState>{problem}</EmptyState> : <Spinner />}</Centered>;
}

/** How far the person had read when the chat came into view: opened, or found still open on a phone that slept. */
function useUnreadStart(chat: Chat): number | undefined {
  const view = useRef<{ live?: boolean; shownAt: number; start?: number }>({ shownAt: 0 }).current;
  useEffect(
    () => listen(document, 'visibilitychange', () => void (view.shownAt = document.hidden ? 0 : Date.now())),
    [],
  );
  const live = liveDataShown.value;
  const cameUnseen = chat.unread > 0 && (chat.lastMessageAt ?? 0) < view.shownAt;
  // What was read may have moved on since the offline snapshot.
  if (view.live !== live || cameUnseen) Object.assign(view, { live, shownAt: 0, start: unreadStart(chat) });
  return view.start;
}

/** True until the newest page has been read. A lost link is no failure here: its return reads the page again. */
function useLinesLoad(chatId: string): boolean {
  const [loading, setLoading] = useState(true);
  useEffect(() => {
    loadLinesOnce(chatId)
      .catch((error) => rpc.isOpen && toastError(error, 'Messages could not be loaded'))
      .finally(() => setLoading(false));
  }, [chatId]);
  return loading;
}

function useMarkRead({ id, unread }: Chat, loading: boolean): void {
  const newest = linesOf(id).at(-1)?.seq;
  const seen = !loading && linesLoaded(id) && isPersonHere();
  useEffect(() => {
    if (seen && unread > 0) markChatRead(id).catch(() => {});
  }, [id, seen, unread, newest]);
}
