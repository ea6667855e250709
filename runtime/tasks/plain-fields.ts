// What can be changed in a task besides its texts and when it is done: how agents write it, and what they read of it.
import type { ReadOf } from '../../common/fields/fields.ts';
import { is } from '../../common/fields/is.ts';
import type { PlainField } from '../../common/methods/task-fields.ts';
import type { Task } from '../../common/records/task.ts';
import type { TaskWords } from '../org/agent-texts/tasks/task-words.ts';
import type { ToolContext } from '../tools/tool-context.ts';
import type { TaskPatch } from './work/changes/task-patch.ts';

const priorities = ['normal', 'high', 'urgent'] as const;

/** What tasks.add and tasks.update take. */
export const plainArguments = {
  priority: is.oneOf(priorities).maybe().about('How urgent it is for whoever does it.'),
} satisfies Record<PlainField, unknown>;

/** Null clears one. A time is read by `readTime`. */
export function plainValues(_: ToolContext, { priority }: ReadOf<typeof plainArguments>): PlainValues {
  return { priority: priority && priorities.indexOf(priority) };
}

type PlainValues = { [Name in PlainField]: TaskPatch[Name] | undefined };

const words: Record<PlainField, (task: Task, wording: TaskWords) => string | false> = {
  priority: ({ priority }) => (priorities[priority] === 'urgent' ? 'urgent' : priority > 0 && 'high priority'),
};

/** For the task's card. */
export function plainWords(task: Task, wording: TaskWords): (string | false)[] {
  return Object.values(words).map((say) => say(task, wording));
}
