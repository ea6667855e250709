import type { Task } from '../../records/task.ts';

/** Its ask takes words for an answer. The others want something done, a file or a secret. */
export function isAnsweredInWords({ widget }: Pick<Task, 'widget'>): boolean {
  return ['choice', 'approve', 'form', 'review'].includes(String(widget?.type));
}
