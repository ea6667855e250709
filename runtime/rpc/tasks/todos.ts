import { declineFromReason } from '../../../common/blocks/answers/decline.ts';
import { rejectParam } from '../../../common/fields/params.ts';
import { humanId } from '../../../common/ids.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { removeOwnTodo } from '../../tasks/asks/remove-own-todo.ts';
import type { Handler } from '../registrar.ts';

export const listTodos: Handler<'todos.list'> = ({ limit }, { services }) => services.tasks.todos(limit);

export const changeTodoWidget: Handler<'todos.changeWidget'> = (params, { services: { tasks } }) =>
  tasks.changeWidget(tasks.require(params.id).id, params.type, params.repeat);

export const snoozeTodo: Handler<'todos.snooze'> = (params, { services: { tasks, clock } }) => {
  const { minutes, until } = params;
  if ((minutes === undefined) === (until === undefined)) rejectParam('minutes', 'either minutes or until');
  const todo = params.id
    ? tasks.require(params.id).id
    : {
        messageId: params.messageId ?? rejectParam('messageId', 'an id'),
        blockIndex: params.blockIndex ?? rejectParam('blockIndex', 'a number'),
      };
  const now = clock.now();
  return tasks.snooze(todo, until ?? now + (minutes ?? 0) * minuteMs, now);
};

export const stopRepeatingTodo: Handler<'todos.stopRepeating'> = ({ id }, { services: { tasks } }) =>
  tasks.stopRepeating(tasks.require(id).id, humanId);

export const declineTodo: Handler<'todos.decline'> = (params, { services: { tasks } }) => {
  const { id: taskId } = tasks.require(params.id);
  const { reason, clientId } = params;
  const input = { taskId, answer: declineFromReason(reason), by: humanId, clientId, decline: true };
  return tasks.answer(input) ?? tasks.requireView(taskId);
};

export const removeTodo: Handler<'todos.remove'> = ({ id }, { services: { tasks } }) => {
  removeOwnTodo(tasks, tasks.require(id).id);
  return { ok: true };
};
