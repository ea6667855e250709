import { askInChat } from '../../../../../common/blocks/message/message-blocks.ts';
import { askTitle } from '../../../../../common/tasks/asks/ask-title.ts';
import { ChatAvatar } from '../../../controls/avatars/chat-avatar.tsx';
import { Badge } from '../../../controls/badge.tsx';
import { ListRow } from '../../../controls/layout/list-row.tsx';
import { memo } from '../../../controls/memo.ts';
import { rowPreview } from '../../../conversation/chat-list/row-preview.ts';
import { chatsById } from '../../../data/chats/chat-store.ts';
import { chatTitle } from '../../../data/chats/chat-title.ts';
import { lastShownLine } from '../../../data/lines/lines-store.ts';
import { goTo } from '../../../foundation/routes/router.ts';

/** A chat with unread lines, and the last of them. */
export const ChatNewsRow = memo(({ id }: { id: string }) => {
  const chat = chatsById.get(id);
  if (!chat) return null;
  return (
    <ListRow
      lead={<ChatAvatar chat={chat} size={20} />}
      label={chatTitle(chat)}
      hint={rowPreview(chat, true).text || 'New lines'}
      onClick={() => goTo.chat(id)}
    >
      <Badge count={chat.unread} important={Boolean(chat.importantUnread)} label={`${chat.unread} unread`} />
    </ListRow>
  );
});

/** A question that stands in its chat alone, and is answered there. */
export const ChatAskRow = memo(({ id }: { id: string }) => {
  const chat = chatsById.get(id);
  const ask = askInChat(lastShownLine(id)?.body ?? '');
  if (!chat || !ask) return null;
  return (
    <ListRow
      class="whole"
      lead={<ChatAvatar chat={chat} size={20} />}
      label={askTitle({ ...ask })}
      hint={chatTitle(chat)}
      onClick={() => goTo.chat(id)}
    />
  );
});
