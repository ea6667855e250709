import { askInChat } from '../../../../../common/blocks/message/message-blocks.ts';
import { askTitle } from '../../../../../common/tasks/asks/ask-title.ts';
import { ChatAvatar } from '../../../controls/avatars/chat-avatar.tsx';
import { ListRow } from '../../../controls/layout/list-row.tsx';
import { memo } from '../../../controls/memo.ts';
import { chatsById } from '../../../data/chats/chat-store.ts';
import { chatTitle } from '../../../data/chats/chat-title.ts';
import { lastShownLine } from '../../../data/lines/lines-store.ts';
import { goTo } from '../../../foundation/routes/router.ts';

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
