import type { Message } from '../../../common/records/message.ts';
import type { Services } from '../../services.ts';

/** What the turn that finished a task wrote in its room: often the very thing that was asked for. */
export function isClosingLine({ tasks }: Pick<Services, 'tasks'>, { conversationId, taskId, runId }: Message): boolean {
  const task = runId && tasks.repo.get(taskId ?? conversationId);
  return !!task && task.result?.runId === runId;
}
