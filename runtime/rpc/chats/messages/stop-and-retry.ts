import { OstrelError } from '../../../../common/errors.ts';
import { rejectParam } from '../../../../common/fields/params.ts';
import { humanId } from '../../../../common/ids.ts';
import type { Message } from '../../../../common/records/message.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import type { Services } from '../../../services.ts';
import { changeModelsIfInReach } from '../../../sync/far/agent-models.ts';
import { throwNotStopped } from '../../../sync/far/live/stop-across-pcs.ts';
import { wordsOfLine } from '../../../turns/input/words-of.ts';
import { stopChatWork } from '../../../turns/stop-chat-work.ts';
import { isLiveAgentId } from '../../../visibility/member-ids.ts';
import { knownMemberName } from '../../../visibility/member-names.ts';
import { lastingWords } from '../../../visibility/whose-words.ts';
import { takeBackStops } from '../../../work-stop/far-stops.ts';
import { chatCallerOf } from '../../callers/chat-caller.ts';
import type { Handler } from '../../registrar.ts';

export const stopMessages: Handler<'messages.stop'> = async (params, context) => {
  const caller = chatCallerOf(context);
  const { chat } = caller.reads(params.conversationId);
  if (!(await stopChatWork(context.services, chat.id, params.agentId, caller.id))) throwNotStopped();
  return { ok: true };
};

export const retryMessage: Handler<'messages.retry'> = async ({ messageId }, { services }) => {
  const line = services.chats.requireMessage(messageId);
  checkRetryable(services, line);
  takeBackStops(services, line.authorId, line.conversationId);
  const { taskId, accountId } = (line.runId && services.runs.get(line.runId)) || {};
  if (accountId) await changeModelsIfInReach(services, line.authorId, { step: 'try-account', accountId });
  const asker = knownMemberName(services, humanId) ?? 'The person';
  services.wakes.wake({
    agentId: line.authorId,
    reason: 'manual',
    conversationId: line.conversationId,
    taskId: line.taskId ?? taskId,
    note: `${asker} asked me to try again: my answer ${outcomeOf(line)}.`,
    coalesceKey: `retry:${line.id}`,
    wokenBy: lastingWords(wordsOfLine(services, line)),
  });
  return { ok: true };
};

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
