import './chat-list-sidebar.css';
import { signal } from '@preact/signals';
import { useEffect, useRef, useState } from 'preact/hooks';
import { isGoingOn, olderAfterDays } from '../../../../common/chats/chat-list-rules.ts';
import { asObject, type JsonObject } from '../../../../common/json.ts';
import { countOf } from '../../../../common/text/cut-text.ts';
import { isFoundIn } from '../../../../common/text/fold-text.ts';
import { dayMs, hourMs, minuteMs } from '../../../../common/time/durations.ts';
import { IconButton } from '../../controls/button.tsx';
import { Centered, EmptyState } from '../../controls/empty-state.tsx';
import { useNearScreen } from '../../controls/hooks/use-near-screen.ts';
import { Icon } from '../../controls/icon.tsx';
import { lazyView } from '../../controls/lazy.tsx';
import { useNow } from '../../controls/use-now.ts';
import type { Chat } from '../../data/chats/chat-store.ts';
import { chatTitle } from '../../data/chats/chat-title.ts';
import { storeLoaded } from '../../data/load/store-state.ts';
import { activeAgentsById } from '../../data/organisation.ts';
import { activeChatId } from '../../foundation/routes/router.ts';
import { type LocalKey, readLocal, readLocalJson, writeLocal } from '../../foundation/storage/local-store.ts';
import { ChatRow } from './chat-row.tsx';
import { buildChatTree } from './chat-tree.ts';
import { chatSearchState } from './chats-header.ts';
import { busyChats, chatSections, orderedChats } from './listed-chats.ts';
import { rowPreview } from './row-preview.ts';

const LazySearchHits = lazyView(async () => (await import('./search-hits.tsx')).SearchHits);
const openKey = 'ot.chatTreeOpen';
const recentKey = 'ot.chatTreeRecent';
const recentMs = 3 * dayMs;

const chatTreeOpen = signal(readMap(openKey));
/** When each sub-chat was last opened. */
const chatTreeRecent = readMap(recentKey);
/** A child that showed under its closed parent stays in view after it has been read. */
const shownTreeChildren = new Set<string>();

/** More rows than a window holds; the next ones are drawn when the person scrolls near them. */
const rowsAtOnce = 30;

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

interface RowLook {
  /** Muted rows show no unread count. */
  muted?: boolean;
  /** What is searched for; it opens every tree. */
  mark: string;
}

function ChatTreeRows({ chats, ...look }: RowLook & { chats: Chat[] }) {
  const [limit, setLimit] = useState(rowsAtOnce);
  const nodes = buildChatTree(chats, activeAgentsById.value, limit + 1);
  return (
    <ul>
      {nodes
        .slice(0, limit)
        .map(({ chat, children }) =>
          children.length > 0 ? (
            <ParentRows key={chat.id} chat={chat} subChats={children} {...look} />
          ) : (
            <ChatRow key={chat.id} chat={chat} active={chat.id === activeChatId.value} {...look} />
          ),
        )}
      {nodes.length > limit && <MoreRows key={limit} onNear={() => setLimit(limit + 2 * rowsAtOnce)} />}
    </ul>
  );
}

function ParentRows({ chat, subChats, ...look }: RowLook & { chat: Chat; subChats: Chat[] }) {
  const open = look.mark !== '' || isTreeOpen(chat.id);
  const activeId = activeChatId.value;
  const activeChildId = subChats.find(({ id }) => id === activeId)?.id;
  useEffect(() => void (activeChildId && touchTreeChild(activeChildId)), [activeChildId]);
  const toggle = (
    <IconButton
      class="chat-tree-toggle"
      size="small"
      icon={open ? 'caret-down' : 'caret-right'}
      iconSize={12}
      label={`${open ? 'Hide' : 'Show'} ${countOf(subChats.length, 'sub-chat')}`}
      aria-expanded={open}
      onClick={() => setTreeOpen(chat.id, !open, subChats)}
    />
  );
  return (
    <>
      <ChatRow chat={chat} active={chat.id === activeId} toggle={toggle} {...look} />
      {(open ? subChats : childrenShownWhileClosed(subChats, activeId)).map((child) => (
        <ChatRow key={child.id} chat={child} active={child.id === activeId} child {...look} />
      ))}
    </>
  );
}

function MoreRows({ onNear }: { onNear(): void }) {
  const end = useRef<HTMLLIElement>(null);
  const near = useNearScreen(end);
  useEffect(() => void (near && onNear()), [near]);
  return <li ref={end} aria-hidden="true" />;
}

function isTreeOpen(parentId: string): boolean {
  return chatTreeOpen.value[parentId] === true;
}

function setTreeOpen(parentId: string, open: boolean, children: readonly Chat[]): void {
  for (const { id } of children) {
    shownTreeChildren.delete(id);
    if (!open) delete chatTreeRecent[id];
  }
  saveRecent();
  chatTreeOpen.value = { ...chatTreeOpen.value, [parentId]: open };
  writeLocal(openKey, JSON.stringify(chatTreeOpen.value));
}

function childrenShownWhileClosed(children: readonly Chat[], activeId: string | null): Chat[] {
  for (const child of children) {
    const { id } = child;
    if (isGoingOn(child, busyChats.value.has(id)) || id === activeId || openedWithin(id, recentMs))
      shownTreeChildren.add(id);
  }
  return children.filter(({ id }) => shownTreeChildren.has(id));
}

function touchTreeChild(chatId: string): void {
  if (openedWithin(chatId, hourMs)) return;
  chatTreeRecent[chatId] = Date.now();
  saveRecent();
}

function openedWithin(chatId: string, ms: number): boolean {
  return Date.now() - Number(chatTreeRecent[chatId]) < ms;
}

function saveRecent(): void {
  const recent = Object.entries(chatTreeRecent).filter(([id]) => openedWithin(id, recentMs));
  writeLocal(recentKey, JSON.stringify(Object.fromEntries(recent)));
}

function readMap(key: LocalKey): JsonObject {
  const stored = readLocalJson(key);
  return asObject(stored);
}
