// What can be changed in a task besides its texts and its time: how agents write it, and what they read of it.
import type { ReadOf } from '../../common/fields/fields.ts';
import { is } from '../../common/fields/is.ts';
import type { PlainField } from '../../common/methods/task-fields.ts';
import type { Task } from '../../common/records/task.ts';

const priorities = ['normal', 'high', 'urgent'] as const;

/** What tasks.add and tasks.update take. */
export const plainArguments = {
  priority: is.oneOf(priorities).maybe().about('How urgent it is for whoever does it.'),
} satisfies Record<PlainField, unknown>;

/** They are stored as they were written, whatever the company knows. */
export function plainValues({ priority }: ReadOf<typeof plainArguments>): PlainValues {
  return { priority: priority && priorities.indexOf(priority) };
}

type PlainValues = { [Name in PlainField]: Task[Name] | undefined };

const words: Record<PlainField, (task: Task) => string | false> = {
  priority: ({ priority }) => (priorities[priority] === 'urgent' ? 'urgent' : priority > 0 && 'high priority'),
};

/** For the task's card. */
export function plainWords(task: Task): (string | false)[] {
  return Object.values(words).map((say) => say(task));
}
