import { OstrelError } from '../../../../common/errors.ts';
import { rejectParam } from '../../../../common/fields/params.ts';
import type { Message } from '../../../../common/records/message.ts';
import { isOwnWindowOrDevice } from '../../../../common/rpc.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import type { Services } from '../../../services.ts';
import { tryAccountOfTurn } from '../../../sync/far/agent-models.ts';
import { throwNotStopped } from '../../../sync/far/live/stop-across-pcs.ts';
import { takeUpFailedWork } from '../../../tasks/work/failed-work.ts';
import { wordsOfLine } from '../../../turns/input/words-of.ts';
import { repickLines } from '../../../turns/route/other-model.ts';
import { stopChatWork } from '../../../turns/stop-chat-work.ts';
import { isLiveAgentId } from '../../../visibility/member-ids.ts';
import { knownMemberName } from '../../../visibility/member-names.ts';
import { lastingWords } from '../../../visibility/whose-words.ts';
import { takeBackStops } from '../../../work-stop/far-stops.ts';
import { chatCallerOf } from '../../callers/chat-caller.ts';
import { personOfCall } from '../../callers/who-calls.ts';
import type { Handler } from '../../registrar.ts';

export const stopMessages: Handler<'messages.stop'> = async (params, context) => {
  const caller = chatCallerOf(context);
  const { chat } = caller.reads(params.conversationId);
  if (!(await stopChatWork(context.services, chat.id, params.agentId, caller.id))) throwNotStopped();
  return { ok: true };
};

export const retryMessage: Handler<'messages.retry'> = async ({ messageId, model }, context) => {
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
