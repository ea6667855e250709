// Which lines are news. The runtime asks the same of its table (`runtime/storage/chats/line-conditions.ts`), and a phone's
// page of the rows it holds (`same-as-pc.test.ts`).
import { humanId, isPersonId } from '../ids.ts';
import type { Message } from '../records/message.ts';
import type { Task } from '../records/task.ts';
import { isCallNoteRow } from './call-lines.ts';

type Line = Pick<Message, 'kind' | 'meta' | 'silent'>;

/**
 * Of each chat the newest unread lines are counted, no more: the count is made again at every new line, also in rooms
 * that their reader never opens.
 */
export const maxUnread = 1000;

/** Counts as unread for everybody but its author. */
export function isNoticed(line: Line & { state: string }): boolean {
  return !(line.silent || line.state === 'streaming' || isCallNoteRow(line));
}

/** Silent, yet news for the owner: a task they gave is done, and not because they ticked it off. `task` is the line's. */
export function isTaskDoneForOwner({ kind, meta }: Line, task: Task | undefined): boolean {
  const { type, details } = meta.status ?? {};
  if (!task || kind !== 'status' || type !== 'task_done') return false;
  if (details?.verification === 'reported_by_human' && !isPersonId(task.assigneeId)) return false;
  return (task.assignedBy || task.createdBy) === humanId || task.ledger.givers?.includes(humanId) === true;
}
