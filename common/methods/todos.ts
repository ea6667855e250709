import { is } from '../fields/is.ts';
import type { TaskView } from '../records/task.ts';
import { repeatPresets } from '../tasks/todo-repeat.ts';
import { maxDeclineReason } from '../written-limits.ts';
import { instantField } from './instant-field.ts';
import { longList, method, skip } from './method.ts';
import { taskField } from './task-fields.ts';

const maxSnoozeMinutes = 43_200;

export const todoMethods = {
  'todos.list': longList<TaskView>().takes("Lists the person's open to-dos of all chats.", {
    limit: is.integer(1, 200).maybe(),
    skip,
  }),
  'todos.changeWidget': method<TaskView>().takes("Gives a person's to-do a widget of another type.", {
    id: is.id,
    type: is.text(40),
    repeat: is.oneOf(repeatPresets).maybe(),
  }),
  'todos.snooze': method<TaskView>().takesOnly(
    'Moves a to-do, named by id or by its block, by minutes or until a time.',
    {
      id: is.id.maybe(),
      messageId: is.id.maybe(),
      blockIndex: is.integer(0, 1000).maybe(),
      minutes: is.integer(1, maxSnoozeMinutes).maybe(),
      until: instantField.maybe(),
    },
  ),
  'todos.typed': method().takesOnly(
    "Tells whether an answer to a to-do, named by id or by its block, is typed on the caller's device and not sent.",
    { id: is.id.maybe(), messageId: is.id.maybe(), blockIndex: is.integer(0, 1000).maybe(), typed: is.boolean },
  ),
  'todos.stopRepeating': method<TaskView>().takes('Ends a repeating timer to-do.', { id: is.id }),
  'todos.decline': method<TaskView>().takesOnly('Declines a to-do, and tells the agent that asked.', {
    id: is.id,
    reason: is.text(maxDeclineReason, { allowEmpty: true }).maybe().words(),
    clientId: taskField.clientId,
    movedAt: taskField.movedAt,
  }),
  'todos.remove': method().takes('Removes a to-do that the person added for themselves.', { id: is.id }),
};
