import { appBlocks } from '../../../common/blocks/message/message-blocks.ts';
import { MessageStore } from '../../org/chats/stores/message-store.ts';
import type { Handler } from '../registrar.ts';

const maxLines = 100;

export const listApps: Handler<'blocks.apps'> = (_, { services }) =>
  new MessageStore(services.db).withApps(maxLines).flatMap(({ id, conversationId, authorId, createdAt, body }) =>
    appBlocks(body).map(({ index, attrs: { title } }) => ({
      messageId: id,
      blockIndex: index,
      conversationId,
      title,
      authorId,
      createdAt,
    })),
  );
