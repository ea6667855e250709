import { humanId } from '../../../common/ids.ts';
import type { Task } from '../../../common/records/task.ts';
import { isHumanTodo } from '../../../common/tasks/attention.ts';
import { assigneeOf, rootTaskId } from '../../../common/tasks/task-state.ts';
import { takesPart } from '../data/taking-part.ts';

/** The person's own; a quest can be that too. */
export function isPersonTask(task: Task): boolean {
  return task.assigneeKind === 'human' && assigneeOf(task) === humanId;
}

/** An open to-do with which somebody else asks the person something. */
export function isAskTodo(task: Task): boolean {
  const asks = task.createdBy !== humanId && task.widget !== undefined && task.widget.type !== 'timer';
  return isHumanTodo(task) && asks && takesPart(task);
}

/**
 * Whether the room's lines hold the to-do's question, and with it its answer controls. One that was asked in the room
 * of its task names no chat.
 */
export function isAskedIn(task: Task, roomId: string): boolean {
  return task.messageId !== undefined && (task.conversationId ?? rootTaskId(task)) === roomId;
}

/** As a style. What lies in no quest is grey. */
export function questColor(questId: string | undefined): { '--color': string } {
  const sum = [...(questId ?? '')].reduce((total, char) => total + char.charCodeAt(0), 0);
  return { '--color': `var(--c${questId ? (sum % 5) + 1 : 6})` };
}
