import { OstrelError, throwNotFound } from '../../../../common/errors.ts';
import { rejectParam } from '../../../../common/fields/params.ts';
import { messageMethods } from '../../../../common/methods/messages.ts';
import type { ParamsOf } from '../../../../common/methods/methods.ts';
import type { Stay } from '../../../../common/records/conversation.ts';
import type { Message } from '../../../../common/records/message.ts';
import { isOwnWindowOrDevice } from '../../../../common/rpc.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { maxPage } from '../../../org/chats/stores/message-store.ts';
import type { Services } from '../../../services.ts';
import { tryAccountOfTurn } from '../../../sync/far/agent-models.ts';
import { throwNotStopped } from '../../../sync/far/live/stop-across-pcs.ts';
import { takeUpFailedWork } from '../../../tasks/work/failed-work.ts';
import { wordsOfLine } from '../../../turns/input/words-of.ts';
import { repickLines } from '../../../turns/route/repick-lines.ts';
import { stopChatWork } from '../../../turns/stop-chat-work.ts';
import { type ChatAccess, readsTime } from '../../../visibility/chat-access.ts';
import { isLiveAgentId } from '../../../visibility/member-ids.ts';
import { knownMemberName } from '../../../visibility/member-names.ts';
import { lastingWords } from '../../../visibility/whose-words.ts';
import { takeBackStops } from '../../../work-stop/far-stops.ts';
import { chatCallerOf } from '../../callers/chat-caller.ts';
import { personOfCall } from '../../callers/person-of-call.ts';
import { postExternalLine } from '../../external/post-external-line.ts';
import { type Handler, registrar } from '../../registrar.ts';
import { postColleagueLine } from '../colleagues/post-colleague-line.ts';
import { deleteMessage, editMessage } from './change-message.ts';
import { scheduleMessage, sendMessage } from './send-message.ts';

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
          .messages(access.chat.id, { afterSeq: params.afterSeq, limit, times: timesOf(access) })
          .filter(isShown);
  return page.filter(({ createdAt }) => readsTime(access, createdAt)).map((line) => caller.message(line));
};

const stopMessages: Handler<'messages.stop'> = async (params, context) => {
  const caller = chatCallerOf(context);
  const { chat } = caller.reads(params.conversationId);
  if (!(await stopChatWork(context.services, chat.id, params.agentId, caller.id))) throwNotStopped();
  return { ok: true };
};

const retryMessage: Handler<'messages.retry'> = async ({ messageId, model }, context) => {
  const { services, scope } = context;
  const line = services.chats.requireMessage(messageId);
  checkRetryable(services, line);
  if (model) {
    // Another model may be another company's, which reads the lines then.
    if (!isOwnWindowOrDevice(scope))
      throw new OstrelError('forbidden', 'Only the person picks the model of their words.');
    repickLines(services, line.authorId, line.conversationId, model);
  }
  takeBackStops(services, line.authorId, line.conversationId);
  const taskId = line.taskId ?? services.runs.get(line.runId ?? '')?.taskId;
  if (line.runId) await tryAccountOfTurn(services, line.authorId, line.runId);
  if (taskId) takeUpFailedWork(services, taskId);
  const asker = knownMemberName(services, personOfCall(context)) ?? 'The person';
  services.wakes.wake({
    agentId: line.authorId,
    reason: 'manual',
    conversationId: line.conversationId,
    taskId,
    note: `${asker} asked me to try again: my answer ${outcomeOf(line)}.`,
    coalesceKey: `retry:${line.id}`,
    wokenBy: lastingWords(wordsOfLine(services, line)),
  });
  return { ok: true };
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

function checkRetryable(services: Services, line: Message): void {
  const { id: messageId, authorId: agentId, state } = line;
  if (line.authorKind !== 'agent') rejectParam('messageId', 'an answer written by an agent');
  if (state !== 'failed' && state !== 'stopped') {
    throw new OstrelError('conflict', 'Only failed or stopped answers can be retried.', {
      details: { messageId, state },
    });
  }
  if (!isLiveAgentId(services, agentId)) {
    throw new OstrelError('conflict', 'This agent is archived.', { details: { agentId } });
  }
  if (!services.chats.isMember(line.conversationId, agentId)) {
    throw new OstrelError('conflict', 'This agent is no longer in the chat.', { details: { agentId } });
  }
}

function outcomeOf({ state, meta: { error } }: Message): string {
  if (state === 'stopped') return 'was stopped';
  return error ? `failed (${cutText(error, 160)})` : 'failed';
}

/** What was said while they were away fills no page, or its reader would take the next for the first. */
function timesOf({ from, stays }: ChatAccess): Stay[] | undefined {
  return stays && [...stays, [from, Number.MAX_SAFE_INTEGER]];
}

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
    const page = chats.messages(access.chat.id, { beforeSeq, limit: asked, times: timesOf(access) });
    const kept = settledOnly ? page.filter(({ state }) => state !== 'streaming') : page;
    if (kept.length >= limit || page.length < asked || asked >= maxPage) return kept.slice(-limit);
    asked = limit + page.length - kept.length;
  }
}
