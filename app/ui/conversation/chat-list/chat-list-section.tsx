import { useState } from 'preact/hooks';
import { Icon } from '../../controls/icon.tsx';
import type { Chat } from '../../data/chats/chat-store.ts';
import { activeChatId } from '../../foundation/routes/router.ts';
import { type LocalKey, readLocal, writeLocal } from '../../foundation/storage/local-store.ts';
import { ChatTreeRows } from './chat-tree-rows.tsx';

interface ChatListSectionProps {
  label: string;
  storageKey: LocalKey;
  chats: Chat[];
  /** What is searched for; it shows the rows of a closed section. */
  mark: string;
}

export function ChatListSection({ label, storageKey, chats, mark }: ChatListSectionProps) {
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
