import { useEffect, useLayoutEffect, useState } from 'preact/hooks';
import { SearchField } from '../../../controls/fields/search-field.tsx';
import { useLoad } from '../../../controls/hooks/use-load.ts';
import { Sheet } from '../../../controls/layers/dialog.tsx';
import { ListHeading, ListRow } from '../../../controls/layout/list-row.tsx';
import { lazyView } from '../../../controls/lazy.tsx';
import { MoreButton } from '../../../controls/more-button.tsx';
import { Spinner } from '../../../controls/spinner.tsx';
import { shortTime } from '../../../controls/time-texts.ts';
import type { Chat } from '../../../data/chats/chat-store.ts';
import { mayCall } from '../../../data/may-change.ts';
import { authorName } from '../../../data/organisation.ts';
import { compactLayout } from '../../../foundation/layout.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { chatPanel } from '../../../foundation/page-signals.ts';
import { openNotes } from '../../../pane/tabs/open-pane.ts';
import { MessageHit } from '../../message-search/message-hit.tsx';
import { useMessageSearch } from '../../message-search/use-message-search.ts';
import { closeDetails, panelTitle } from './chat-panel.ts';
import { ChatSchedulesSection } from './chat-schedules-section.tsx';
import { ChatMembersSection } from './members/chat-members-section.tsx';
import { TelegramSection } from './telegram/telegram-section.tsx';
import './chat-details.css';

const LazyTaskFacts = lazyView(async () => (await import('../../../tasks/thread/task-facts-panel.tsx')).TaskFactsPanel);

/** Beside the chat, or on a phone over it. */
export function ChatDetailsPanel({ chat }: { chat: Chat }) {
  const title = panelTitle(chat);
  if (compactLayout.value)
    return (
      <Sheet open title={title} onClose={closeDetails}>
        <ChatDetails chat={chat} />
      </Sheet>
    );
  return (
    <aside
      class="chat-details-panel"
      aria-label={title}
      onKeyDown={(event) => event.key === 'Escape' && !event.defaultPrevented && closeDetails()}
    >
      <ChatDetails chat={chat} />
    </aside>
  );
}

function ChatDetails({ chat }: { chat: Chat }) {
  const [search, setSearch] = useState('');
  const query = search.trim();
  const searches = chatPanel.value === 'search';
  // The next wish to search takes the focus again.
  useLayoutEffect(() => void (searches && (chatPanel.value = 'details')), [searches]);

  function onKeyDown(event: KeyboardEvent): void {
    if (event.key !== 'Escape' || !search) return;
    event.preventDefault();
    event.stopPropagation();
    setSearch('');
  }

  return (
    <div class="chat-details">
      {chat.task && !query && <LazyTaskFacts roomId={chat.id} />}
      <SearchField
        label="Search this chat's messages"
        placeholder="Search messages"
        query={search}
        onQuery={setSearch}
        onKeyDown={onKeyDown}
        takesFocus={searches}
      />
      {query.length >= 2 && <ChatMessageSearch conversationId={chat.id} query={query} />}
      {!query && <ChatMembersSection chat={chat} />}
      {!query && canCall('notes.meta') && <ChatNotesSection conversationId={chat.id} />}
      {!query && canCall('schedules.list') && <ChatSchedulesSection conversationId={chat.id} />}
      {!query && mayCall(chat, 'bridges.list') && <TelegramSection key={chat.id} chat={chat} />}
    </div>
  );
}

function ChatMessageSearch({ conversationId, query }: { conversationId: string; query: string }) {
  const { items: hits, error, waiting, showMore } = useMessageSearch(query, conversationId);
  return (
    <section aria-label="Messages">
      <ListHeading>Messages</ListHeading>
      {waiting && <Spinner size={16} />}
      {(error || hits?.length === 0) && <small role="status">{error ?? 'No messages found.'}</small>}
      {hits?.map((hit) => (
        <MessageHit key={hit.message.id} hit={hit} query={query} />
      ))}
      {showMore && <MoreButton onClick={showMore} />}
    </section>
  );
}

function ChatNotesSection({ conversationId }: { conversationId: string }) {
  const { data: notes, reload } = useLoad(() => rpc.call('notes.meta', { conversationId }), [conversationId]);
  useEffect(
    () => rpc.on('notes.updated', (updated) => updated.conversationId === conversationId && reload()),
    [conversationId],
  );
  const facts = notes?.version
    ? [notes.updatedBy && authorName(notes.updatedBy), notes.updatedAt && shortTime(notes.updatedAt)]
    : [];
  return (
    <section>
      <ListRow
        icon="file-text"
        label="Notes"
        hint={facts.filter(Boolean).join(' · ')}
        onClick={() => openNotes(conversationId)}
      />
    </section>
  );
}
