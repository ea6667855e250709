import type { Message } from '../../../common/records/message.ts';
import type { Task } from '../../../common/records/task.ts';
import { giversOf } from '../../../common/tasks/task-state.ts';
import type { Services } from '../../services.ts';

/** What the turn that finished a task wrote in its room: often the very thing that was asked for. */
export function isClosingLine(services: Pick<Services, 'tasks'>, line: Message): boolean {
  return finishedWith(services, line) !== undefined;
}

/** Whoever gave the task hears that it is done, and needs no second notice of that turn's closing words. */
export function toldWithoutLine(services: Pick<Services, 'tasks'>, line: Message): string[] {
  const task = finishedWith(services, line);
  return task && !task.result?.quiet ? giversOf(task) : [];
}

function finishedWith(
  { tasks }: Pick<Services, 'tasks'>,
  { conversationId, taskId, runId }: Message,
): Task | undefined {
  const task = runId ? tasks.repo.get(taskId ?? conversationId) : undefined;
  return task?.result?.runId === runId ? task : undefined;
}
