import { throwNotFound } from '../../../../common/errors.ts';
import { rejectParam } from '../../../../common/fields/params.ts';
import { messageMethods } from '../../../../common/methods/messages.ts';
import type { ParamsOf } from '../../../../common/methods/methods.ts';
import type { Message } from '../../../../common/records/message.ts';
import { maxPage } from '../../../org/chats/stores/message-store.ts';
import type { Services } from '../../../services.ts';
import { type ChatAccess, readsTime } from '../../../visibility/chat-access.ts';
import { chatCallerOf } from '../../callers/chat-caller.ts';
import { postExternalLine } from '../../external/post-external-line.ts';
import { type Handler, registrar } from '../../registrar.ts';
import { postColleagueLine } from '../colleagues/post-colleague-line.ts';
import { deleteMessage, editMessage } from './change-message.ts';
import { scheduleMessage, sendMessage } from './send-message.ts';
import { retryMessage, stopMessages } from './stop-and-retry.ts';

const ownPages = { usual: 60, max: 200, settledOnly: false };
const outsidersPages = { usual: 50, max: 100, settledOnly: true };

const listMessages: Handler<'messages.list'> = (params, context) => {
  const { services, scope } = context;
  const caller = chatCallerOf(context);
  const access = caller.reads(params.conversationId);
  const { usual, max, settledOnly } = scope.kind === 'external' ? outsidersPages : ownPages;
  const { limit = usual } = params;
  if (limit > max) rejectParam('limit', `a number ≤ ${max}`);
  const isShown = ({ state }: Message) => !settledOnly || state !== 'streaming';
  const page =
    params.afterSeq === undefined
      ? messagePage(services, access, readUpperBound(params, services, access), limit, settledOnly)
      : services.chats
          .messages(access.chat.id, { afterSeq: params.afterSeq, limit, times: access.times })
          .filter(isShown);
  return page.map((line) => caller.message(line));
};

export const registerMessagesRpc = registrar(messageMethods, {
  'messages.list': { agent: 'open', script: true, colleague: 'member', external: true, run: listMessages },
  'messages.send': {
    agent: 'open',
    script: true,
    run: sendMessage,
    forColleague: postColleagueLine,
    forExternal: postExternalLine,
  },
  'messages.edit': { agent: 'open', colleague: 'member', run: editMessage },
  'messages.delete': { agent: 'open', colleague: 'member', run: deleteMessage },
  'messages.stop': { agent: 'open', colleague: 'member', run: stopMessages },
  'messages.retry': { agent: 'open', run: retryMessage },
  'messages.schedule': { agent: 'open', script: true, words: ['body'], run: scheduleMessage },
});

function readUpperBound(
  { before, beforeSeq }: ParamsOf<'messages.list'>,
  { chats }: Services,
  access: ChatAccess,
): number | undefined {
  if (before === undefined) return beforeSeq;
  const line = chats.message(before);
  return line?.conversationId === access.chat.id && readsTime(access, line.createdAt)
    ? line.seq
    : throwNotFound('Line');
}

/** A page that skips lines still being written is filled up, or its reader would take it for the first. */
function messagePage(
  { chats }: Services,
  access: ChatAccess,
  beforeSeq: number | undefined,
  limit: number,
  settledOnly: boolean,
): Message[] {
  for (let asked = limit; ; ) {
    const page = chats.messages(access.chat.id, { beforeSeq, limit: asked, times: access.times });
    const kept = settledOnly ? page.filter(({ state }) => state !== 'streaming') : page;
    if (kept.length >= limit || page.length < asked || asked >= maxPage) return kept.slice(-limit);
    asked = limit + page.length - kept.length;
  }
}
