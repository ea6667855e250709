import { useEffect } from 'preact/hooks';
import { countOf } from '../../../../common/text/cut-text.ts';
import { IconButton } from '../../controls/button.tsx';
import type { Chat } from '../../data/chats/chat-store.ts';
import { activeAgentsById } from '../../data/organisation.ts';
import { activeChatId } from '../../foundation/routes/router.ts';
import { ChatRow } from './chat-row.tsx';
import { buildChatTree, type ChatNode } from './chat-tree.ts';
import { childrenShownWhileClosed, isTreeOpen, setTreeOpen, touchTreeChild } from './tree-state.ts';

/** Muted rows show no unread count. */
export function ChatTreeRows({ chats, muted }: { chats: Chat[]; muted?: boolean }) {
  return (
    <ul>
      {buildChatTree(chats, activeAgentsById.value).map((node) => (
        <NodeRows key={node.chat.id} node={node} muted={muted} />
      ))}
    </ul>
  );
}

function NodeRows({ node: { chat, children }, muted }: { node: ChatNode; muted?: boolean }) {
  const open = isTreeOpen(chat.id);
  const activeChildId = children.find(({ id }) => id === activeChatId.value)?.id;
  useEffect(() => void (activeChildId && touchTreeChild(activeChildId)), [activeChildId]);

  const toggle = children.length > 0 && (
    <IconButton
      class="chat-tree-toggle"
      size="small"
      icon={open ? 'caret-down' : 'caret-right'}
      iconSize={12}
      label={`${open ? 'Hide' : 'Show'} ${countOf(children.length, 'sub-chat')}`}
      aria-expanded={open}
      onClick={() => setTreeOpen(chat.id, !open, children)}
    />
  );
  return (
    <>
      <ChatRow chat={chat} muted={muted} toggle={toggle} />
      {(open ? children : childrenShownWhileClosed(children, activeChatId.value)).map((child) => (
        <ChatRow key={child.id} chat={child} muted={muted} child />
      ))}
    </>
  );
}
