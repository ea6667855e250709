import { type Params, readId, readNumber, readOptionalId } from '../../../common/fields/params.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import type { Services } from '../../services.ts';
import { chatCallerOf } from '../callers/chat-caller.ts';
import { rememberLastChat } from '../callers/last-chat.ts';
import { is, nullable, takes } from '../schema.ts';

const markParams = takes(
  'Marks a chat as read up to a line, named by its number or its id.',
  { id: is.id, seq: nullable(is.integer(0)), messageId: nullable(is.id) },
  ['id'],
);

export function addMarkRead(registry: RpcRegistry): void {
  registry.add('chats.markRead', { agent: 'open', person: 'member', params: markParams }, (params, context) => {
    const caller = chatCallerOf(context);
    const { chat, member } = caller.reads(readId(params));
    const seq = readMark(params, context.services, chat.id);
    if (seq !== undefined && (!caller.person || member)) context.services.chats.markRead(chat.id, caller.id, seq);
    rememberLastChat(context, chat.id);
    return { ok: true };
  });
}

function readMark(params: Params, { chats }: Services, chatId: string): number | undefined {
  const messageId = readOptionalId(params, 'messageId');
  if (messageId === undefined) return readNumber(params, 'seq', { min: 0 });
  const line = chats.message(messageId);
  return line?.conversationId === chatId ? line.seq : undefined;
}
