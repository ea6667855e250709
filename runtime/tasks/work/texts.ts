import { OstrelError } from '../../../common/errors.ts';
import type { Task } from '../../../common/records/task.ts';
import { cutText } from '../../../common/text/cut-text.ts';

/** Begins the summary of a to-do that ended with its quest; by it a reopened quest finds its to-dos again. */
export const questClosedPrefix = 'Quest closed: ';

export function quotedTitle({ title }: Task, max: number): string {
  return `"${cutText(title, max)}"`;
}

export function titleAndId(task: Task, max: number): string {
  return `${quotedTitle(task, max)} (${task.id})`;
}

export function refuseOn(taskId: string, code: 'bad_request' | 'conflict' | 'not_found', message: string): never {
  throw new OstrelError(code, message, { details: { taskId } });
}

export function refusePrivateWork(task: Task, subject = 'This is'): never {
  const rest = `the person's own ("Only me"): they do it and close it themselves. I help around it – notes, a reminder, its quest, a time – and it stays theirs.`;
  refuseOn(task.id, 'conflict', `${subject} ${rest}`);
}
