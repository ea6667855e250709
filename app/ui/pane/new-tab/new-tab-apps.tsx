import { EmptyState } from '../../controls/empty-state.tsx';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { ListRow } from '../../controls/layout/list-row.tsx';
import { shortTime } from '../../controls/time-texts.ts';
import { showMessage } from '../../conversation/show-message.ts';
import { chatsById } from '../../data/chats/chat-store.ts';
import { chatTitle } from '../../data/chats/chat-title.ts';
import { authorName } from '../../data/organisation.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { PaneWaiting } from '../contents/pane-content.tsx';

/** The mini-apps that agents have made. Each leads to its line, in whichever chat or task it stands. */
export function NewTabApps() {
  const { data: apps, error } = useLoad(() => rpc.call('blocks.apps'), []);
  if (!apps) return <PaneWaiting label="Loading apps" error={error} />;
  if (apps.length === 0) return <EmptyState>No apps yet. Ask an agent to make one.</EmptyState>;
  return (
    <>
      {apps.map(({ messageId, blockIndex, conversationId, title, authorId, createdAt }) => {
        const chat = chatsById.get(conversationId);
        return (
          <ListRow
            key={`${messageId}:${blockIndex}`}
            icon="app-window"
            label={title || (chat && chatTitle(chat)) || 'App'}
            hint={`${authorName(authorId)} · ${shortTime(createdAt)}`}
            onClick={() => showMessage(conversationId, messageId)}
          />
        );
      })}
    </>
  );
}
