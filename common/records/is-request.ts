import type { Task } from './task.ts';

/** The origin of the to-do that stands for a request. */
export const securityOrigin = { source: 'security', label: 'Security request' };

export function isRequest({ origin }: Pick<Task, 'origin'>): boolean {
  return origin?.source === securityOrigin.source;
}
