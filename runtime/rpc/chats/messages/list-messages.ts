import { throwNotFound } from '../../../../common/errors.ts';
import { type Params, readId, readOptionalId, readOptionalNumber } from '../../../../common/fields/params.ts';
import type { Message } from '../../../../common/records/message.ts';
import { maxPage } from '../../../org/chats/stores/message-store.ts';
import type { RpcContext } from '../../../server/rpc/rpc-context.ts';
import type { RpcRegistry } from '../../../server/rpc/rpc-registry.ts';
import type { Services } from '../../../services.ts';
import type { ChatAccess } from '../../../sync/visibility/chat-access.ts';
import { chatCallerOf } from '../../callers/chat-caller.ts';
import { is, nullable, takes } from '../../schema.ts';

const listParams = takes(
  "Gives a page of a chat's lines, oldest first: the newest ones, or those before a line.",
  {
    conversationId: is.id,
    beforeSeq: nullable(is.integer(0)),
    before: nullable(is.id),
    limit: nullable(is.integer(1, 200)),
  },
  ['conversationId'],
);

const ownPages = { usual: 60, max: 200, settledOnly: false };
const outsidersPages = { usual: 50, max: 100, settledOnly: true };

export function addListMessages(registry: RpcRegistry): void {
  registry.add('messages.list', { agent: 'open', person: 'member', external: true, params: listParams }, listMessages);
}

function listMessages(params: Params, context: RpcContext): Message[] {
  const { services, scope } = context;
  const caller = chatCallerOf(context);
  const access = caller.reads(readId(params, 'conversationId'));
  const { usual, max, settledOnly } = scope.kind === 'external' ? outsidersPages : ownPages;
  const limit = readOptionalNumber(params, 'limit', { min: 1, max }) ?? usual;
  return messagePage(services, access.chat.id, readUpperBound(params, services, access), limit, settledOnly)
    .filter(({ createdAt }) => createdAt >= access.from)
    .map((line) => caller.message(line));
}

function readUpperBound(params: Params, { chats }: Services, { chat, from }: ChatAccess): number | undefined {
  const before = readOptionalId(params, 'before');
  if (before === undefined) return readOptionalNumber(params, 'beforeSeq', { min: 0 });
  const line = chats.message(before);
  return line?.conversationId === chat.id && line.createdAt >= from ? line.seq : throwNotFound('Line');
}

/** A page that skips lines still being written is filled up, or its reader would take it for the first. */
function messagePage(
  { chats }: Services,
  chatId: string,
  beforeSeq: number | undefined,
  limit: number,
  settledOnly: boolean,
): Message[] {
  for (let asked = limit; ; ) {
    const page = chats.messages(chatId, { beforeSeq, limit: asked });
    const kept = settledOnly ? page.filter(({ state }) => state !== 'streaming') : page;
    if (kept.length >= limit || page.length < asked || asked >= maxPage) return kept.slice(-limit);
    asked = limit + page.length - kept.length;
  }
}
