import { declineFromReason } from '../../../common/blocks/answers/decline.ts';
import { sentOf } from '../../../common/fields/fields.ts';
import { rejectParam, rejectUnknownParams } from '../../../common/fields/params.ts';
import { humanId } from '../../../common/ids.ts';
import { taskMethods } from '../../../common/methods/tasks.ts';
import { todoMethods } from '../../../common/methods/todos.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { untilHeard } from '../../tasks/asks/answer-ask.ts';
import type { BlockRef } from '../../tasks/asks/block-todo.ts';
import { removeOwnTodo } from '../../tasks/asks/remove-own-todo.ts';
import { noteTypedOn } from '../../tasks/asks/typed-answer.ts';
import { colleagueTask, forbidOn } from '../../tasks/work/colleague-tasks.ts';
import { checkMoved } from '../../tasks/work/mutate-task.ts';
import { personOfCall, requireColleague } from '../callers/who-calls.ts';
import { getColleagueTask, listColleagueTasks, listColleagueTodos } from '../colleague-tasks/read-tasks.ts';
import {
  createColleagueTask,
  declineColleagueTodo,
  finishColleagueTask,
  giveColleagueTask,
  undoColleagueTask,
  updateColleagueTask,
} from '../colleague-tasks/write-tasks.ts';
import { type Handler, registrar } from '../registrar.ts';
import { addColleagueLine, addLine } from './add-line.ts';
import {
  answerTaskCard,
  createTask,
  deleteTask,
  finishTask,
  getTask,
  giveTask,
  handOverItem,
  listTasks,
  putCardOff,
  runTaskAgain,
  todosAtOnce,
  undoTask,
  updateTask,
} from './tasks.ts';

const listTodos: Handler<'todos.list'> = ({ limit = todosAtOnce, skip }, context) => {
  const person = personOfCall(context);
  return context.services.tasks.todos(limit, person === humanId ? undefined : person, skip);
};

const changeTodoWidget: Handler<'todos.changeWidget'> = (params, context) => {
  const { tasks } = context.services;
  const { type, repeat } = params;
  return tasks.changeWidget(tasks.require(params.id).id, { type, repeat, by: personOfCall(context) });
};

const snoozeTodo: Handler<'todos.snooze'> = (params, { services: { tasks, clock } }) => {
  const { minutes, until } = params;
  if ((minutes === undefined) === (until === undefined)) rejectParam('minutes', 'either minutes or until');
  const todo = params.id ? tasks.require(params.id).id : readBlock(params);
  const now = clock.now();
  return tasks.snooze(todo, until ?? now + (minutes ?? 0) * minuteMs, now);
};

/** An ask that is no to-do is closed by no words. */
const noteTyped: Handler<'todos.typed'> = (params, { services, scope }) => {
  const device = scope.kind === 'device' ? scope.deviceId : (services.pcs.self()?.id ?? 'pc');
  noteTypedOn(services, params.id ?? readBlock(params), device, params.typed);
  return { ok: true };
};

const noteColleagueTyped: Handler<'todos.typed'> = (params, context) => {
  const { services, scope } = context;
  const colleague = requireColleague(context);
  rejectUnknownParams(sentOf(params), ['id', 'typed']);
  const task = colleagueTask(services, colleague, params.id ?? rejectParam('id', 'an id'));
  if (task.assigneeId !== colleague.id) forbidOn(task, 'Only your own to-dos can be answered.');
  noteTypedOn(services, task.id, scope.kind === 'person' ? scope.deviceId : colleague.id, params.typed);
  return { ok: true };
};

const stopRepeatingTodo: Handler<'todos.stopRepeating'> = ({ id }, context) => {
  const { tasks } = context.services;
  return tasks.stopRepeating(tasks.require(id).id, personOfCall(context));
};

const declineTodo: Handler<'todos.decline'> = (params, context) => {
  const { tasks } = context.services;
  const task = tasks.require(params.id);
  const { id: taskId } = task;
  const { reason, clientId, movedAt } = params;
  checkMoved(task, 'dropped', movedAt);
  const input = { taskId, answer: declineFromReason(reason), by: personOfCall(context), clientId, decline: true };
  return untilHeard(context.services, (onWay) => tasks.answer({ ...input, onWay }) ?? tasks.requireView(taskId));
};

const removeTodo: Handler<'todos.remove'> = ({ id }, context) => {
  const { tasks } = context.services;
  removeOwnTodo(tasks, tasks.require(id).id, personOfCall(context));
  return { ok: true };
};

/** Colleagues call the owner's task methods by the same names, act under their own id and see only their part. */
export const registerTasksRpc = registrar(taskMethods, {
  'tasks.list': { agent: 'open', script: true, run: listTasks, forColleague: listColleagueTasks },
  'tasks.get': { agent: 'open', script: true, run: getTask, forColleague: getColleagueTask },
  'tasks.create': {
    agent: 'open',
    run: createTask,
    forColleague: createColleagueTask,
  },
  'tasks.addLine': { agent: 'open', run: addLine, forColleague: addColleagueLine },
  'tasks.update': { agent: 'open', run: updateTask, forColleague: updateColleagueTask },
  'tasks.give': { agent: 'open', run: giveTask, forColleague: giveColleagueTask },
  'tasks.undo': { agent: 'open', run: undoTask, forColleague: undoColleagueTask },
  'tasks.finish': { agent: 'open', run: finishTask, forColleague: finishColleagueTask },
  'tasks.answerCard': { agent: 'open', run: answerTaskCard },
  'tasks.laterCard': { agent: 'open', run: putCardOff },
  'tasks.handOverItem': { agent: 'open', run: handOverItem },
  'tasks.runAgain': { agent: 'open', run: runTaskAgain },
  'tasks.delete': { agent: 'open', run: deleteTask },
});

export const registerTodosRpc = registrar(todoMethods, {
  'todos.list': { agent: 'open', script: true, run: listTodos, forColleague: listColleagueTodos },
  'todos.changeWidget': { agent: 'open', run: changeTodoWidget },
  'todos.snooze': { agent: 'open', run: snoozeTodo },
  'todos.typed': { agent: 'person', lasts: false, run: noteTyped, forColleague: noteColleagueTyped },
  'todos.stopRepeating': { agent: 'open', run: stopRepeatingTodo },
  'todos.decline': { agent: 'open', run: declineTodo, forColleague: declineColleagueTodo },
  'todos.remove': { agent: 'open', run: removeTodo },
});

function readBlock({ messageId, blockIndex }: Partial<BlockRef>): BlockRef {
  return {
    messageId: messageId ?? rejectParam('messageId', 'an id'),
    blockIndex: blockIndex ?? rejectParam('blockIndex', 'a number'),
  };
}
