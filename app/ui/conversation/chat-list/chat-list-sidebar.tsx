import { useEffect, useState } from 'preact/hooks';
import { isFoundIn } from '../../../../common/text/fold-text.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { Centered, EmptyState } from '../../controls/empty-state.tsx';
import { Icon } from '../../controls/icon.tsx';
import { lazyView } from '../../controls/lazy.tsx';
import { useNow } from '../../controls/use-now.ts';
import type { Chat } from '../../data/chats/chat-store.ts';
import { chatTitle } from '../../data/chats/chat-title.ts';
import { storeLoaded } from '../../data/load/store-state.ts';
import { activeChatId } from '../../foundation/routes/router.ts';
import { type LocalKey, readLocal, writeLocal } from '../../foundation/storage/local-store.ts';
import { olderAfterDays } from './chat-groups.ts';
import { ChatTreeRows } from './chat-tree-rows.tsx';
import { chatSearchState } from './chats-header.ts';
import { chatSections, orderedChats } from './listed-chats.ts';
import { rowPreview } from './row-preview.ts';
import './chat-list-sidebar.css';

const LazySearchHits = lazyView(async () => (await import('./search-hits.tsx')).SearchHits);

export function ChatListSidebar() {
  const now = useNow(minuteMs);
  const mark = chatSearchState.value.query.trim();
  const chats = mark ? orderedChats.value.filter((chat) => isFound(chat, mark)) : orderedChats.value;
  const { recent, older, team, archived } = chatSections(chats, now);
  const empty = recent.length + older.length + team.length + archived.length === 0;
  useEffect(() => () => void (chatSearchState.value = { open: false, query: '' }), []);

  if (empty && !mark) return <Centered>{storeLoaded.value && <EmptyState>No chats yet.</EmptyState>}</Centered>;
  return (
    // A new day gives every row's time new words.
    <div class="chat-list" key={new Date(now).getDate()}>
      <ChatTreeRows chats={recent} mark={mark} />
      {mark && <LazySearchHits query={mark} alone={empty} />}
      <ChatListSection
        label={`Older than ${olderAfterDays} days`}
        storageKey="ot.olderChatsOpen"
        chats={older}
        mark={mark}
      />
      <ChatListSection label="Team activity" storageKey="ot.teamActivityOpen" chats={team} mark={mark} />
      <ChatListSection label="Archived" storageKey="ot.archivedOpen" chats={archived} mark={mark} />
    </div>
  );
}

function isFound(chat: Chat, query: string): boolean {
  return isFoundIn(query, chatTitle(chat), rowPreview(chat, chat.id === activeChatId.value).text);
}

interface ChatListSectionProps {
  label: string;
  storageKey: LocalKey;
  chats: Chat[];
  /** What is searched for; it shows the rows of a closed section. */
  mark: string;
}

function ChatListSection({ label, storageKey, chats, mark }: ChatListSectionProps) {
  const [open, setOpen] = useState(() => readLocal(storageKey) === '1');
  if (chats.length === 0) return null;

  function toggle(): void {
    writeLocal(storageKey, open ? '0' : '1');
    setOpen(!open);
  }

  return (
    <section>
      <button type="button" class="chat-list-section" aria-expanded={open} onClick={toggle}>
        <Icon name={open ? 'caret-down' : 'caret-right'} size={12} />
        {label} · {chats.length}
      </button>
      {(open || mark || chats.some(({ id }) => id === activeChatId.value)) && (
        <ChatTreeRows chats={chats} mark={mark} muted />
      )}
    </section>
  );
}
