import { useEffect, useRef, useState } from 'preact/hooks';
import { countOf } from '../../../../common/text/cut-text.ts';
import { IconButton } from '../../controls/button.tsx';
import { useNearScreen } from '../../controls/hooks/use-near-screen.ts';
import type { Chat } from '../../data/chats/chat-store.ts';
import { activeAgentsById } from '../../data/organisation.ts';
import { activeChatId } from '../../foundation/routes/router.ts';
import { ChatRow } from './chat-row.tsx';
import { buildChatTree } from './chat-tree.ts';
import { childrenShownWhileClosed, isTreeOpen, setTreeOpen, touchTreeChild } from './tree-state.ts';

interface RowLook {
  /** Muted rows show no unread count. */
  muted?: boolean;
  /** What is searched for; it opens every tree. */
  mark: string;
}

/** More rows than a window holds; the next ones are drawn when the person scrolls near them. */
const rowsAtOnce = 30;

export function ChatTreeRows({ chats, ...look }: RowLook & { chats: Chat[] }) {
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
