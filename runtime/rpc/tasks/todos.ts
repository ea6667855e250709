import { declineFromReason } from '../../../common/blocks/answers/decline.ts';
import { rejectParam } from '../../../common/fields/params.ts';
import { humanId } from '../../../common/ids.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import type { BlockRef } from '../../tasks/asks/block-todo.ts';
import { removeOwnTodo } from '../../tasks/asks/remove-own-todo.ts';
import { noteTypedOn } from '../../tasks/asks/typed-answer.ts';
import { colleagueTask, forbidOn } from '../../tasks/work/colleague-tasks.ts';
import { checkMoved } from '../../tasks/work/mutate-task.ts';
import { requireColleague } from '../callers/colleague-caller.ts';
import { personOfCall } from '../callers/person-of-call.ts';
import type { Handler } from '../registrar.ts';

export const listTodos: Handler<'todos.list'> = ({ limit, skip }, context) => {
  const person = personOfCall(context);
  return context.services.tasks.todos(limit, person === humanId ? undefined : person, skip);
};

export const changeTodoWidget: Handler<'todos.changeWidget'> = (params, context) => {
  const { tasks } = context.services;
  const { type, repeat } = params;
  return tasks.changeWidget(tasks.require(params.id).id, { type, repeat, by: personOfCall(context) });
};

export const snoozeTodo: Handler<'todos.snooze'> = (params, { services: { tasks, clock } }) => {
  const { minutes, until } = params;
  if ((minutes === undefined) === (until === undefined)) rejectParam('minutes', 'either minutes or until');
  const todo = params.id ? tasks.require(params.id).id : readBlock(params);
  const now = clock.now();
  return tasks.snooze(todo, until ?? now + (minutes ?? 0) * minuteMs, now);
};

function readBlock({ messageId, blockIndex }: Partial<BlockRef>): BlockRef {
  return {
    messageId: messageId ?? rejectParam('messageId', 'an id'),
    blockIndex: blockIndex ?? rejectParam('blockIndex', 'a number'),
  };
}

/** An ask that is no to-do is closed by no words. */
export const noteTyped: Handler<'todos.typed'> = (params, { services, scope }) => {
  const device = scope.kind === 'device' ? scope.deviceId : (services.pcs.self()?.id ?? 'pc');
  noteTypedOn(services, params.id ?? readBlock(params), device, params.typed);
  return { ok: true };
};

export const noteColleagueTyped: Handler<'todos.typed'> = (params, context) => {
  const { services, scope } = context;
  const colleague = requireColleague(context);
  const task = colleagueTask(services, colleague, params.id ?? rejectParam('id', 'an id'));
  if (task.assigneeId !== colleague.id) forbidOn(task, 'Only your own to-dos can be answered.');
  noteTypedOn(services, task.id, scope.kind === 'person' ? scope.deviceId : colleague.id, params.typed);
  return { ok: true };
};

export const stopRepeatingTodo: Handler<'todos.stopRepeating'> = ({ id }, context) => {
  const { tasks } = context.services;
  return tasks.stopRepeating(tasks.require(id).id, personOfCall(context));
};

export const declineTodo: Handler<'todos.decline'> = (params, context) => {
  const { tasks } = context.services;
  const task = tasks.require(params.id);
  const { id: taskId } = task;
  const { reason, clientId, movedAt } = params;
  checkMoved(task, 'dropped', movedAt);
  const input = { taskId, answer: declineFromReason(reason), by: personOfCall(context), clientId, decline: true };
  return tasks.answer(input) ?? tasks.requireView(taskId);
};

export const removeTodo: Handler<'todos.remove'> = ({ id }, context) => {
  const { tasks } = context.services;
  removeOwnTodo(tasks, tasks.require(id).id, personOfCall(context));
  return { ok: true };
};
