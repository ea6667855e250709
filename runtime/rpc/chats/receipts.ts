import { lineReceipts } from '../../sync/line-receipts.ts';
import type { Handler } from '../registrar.ts';

export const getReceipts: Handler<'sync.receipts'> = (params, { services }) => {
  const chat = services.chats.get(params.conversationId);
  return chat ? lineReceipts(services, chat.id, params.ids) : {};
};
