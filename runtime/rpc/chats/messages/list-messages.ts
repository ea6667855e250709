import { throwNotFound } from '../../../../common/errors.ts';
import { rejectParam } from '../../../../common/fields/params.ts';
import type { ParamsOf } from '../../../../common/methods/methods.ts';
import type { Message } from '../../../../common/records/message.ts';
import { maxPage } from '../../../org/chats/stores/message-store.ts';
import type { Services } from '../../../services.ts';
import type { ChatAccess } from '../../../visibility/chat-access.ts';
import { chatCallerOf } from '../../callers/chat-caller.ts';
import type { Handler } from '../../registrar.ts';

const ownPages = { usual: 60, max: 200, settledOnly: false };
const outsidersPages = { usual: 50, max: 100, settledOnly: true };

export const listMessages: Handler<'messages.list'> = (params, context) => {
  const { services, scope } = context;
  const caller = chatCallerOf(context);
  const access = caller.reads(params.conversationId);
  const { usual, max, settledOnly } = scope.kind === 'external' ? outsidersPages : ownPages;
  const { limit = usual } = params;
  if (limit > max) rejectParam('limit', `a number ≤ ${max}`);
  const isShown = ({ state }: Message) => !settledOnly || state !== 'streaming';
  const page =
    params.afterSeq === undefined
      ? messagePage(services, access.chat.id, readUpperBound(params, services, access), limit, settledOnly)
      : services.chats.messages(access.chat.id, { afterSeq: params.afterSeq, limit }).filter(isShown);
  return page.filter(({ createdAt }) => createdAt >= access.from).map((line) => caller.message(line));
};

function readUpperBound(
  { before, beforeSeq }: ParamsOf<'messages.list'>,
  { chats }: Services,
  { chat, from }: ChatAccess,
): number | undefined {
  if (before === undefined) return beforeSeq;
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
