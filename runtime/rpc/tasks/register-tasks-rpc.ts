import { declineFromReason } from '../../../common/blocks/answers/decline.ts';
import { throwNotFound } from '../../../common/errors.ts';
import { sentOf } from '../../../common/fields/fields.ts';
import { rejectParam, rejectUnknownParams } from '../../../common/fields/params.ts';
import { humanId } from '../../../common/ids.ts';
import type { ParamsOf } from '../../../common/methods/methods.ts';
import { taskMethods } from '../../../common/methods/tasks.ts';
import { todoMethods } from '../../../common/methods/todos.ts';
import type { Attachment } from '../../../common/records/message.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { untilHeard } from '../../tasks/asks/answer-ask.ts';
import type { BlockRef } from '../../tasks/asks/block-todo.ts';
import { removeOwnTodo } from '../../tasks/asks/remove-own-todo.ts';
import { noteTypedOn } from '../../tasks/asks/typed-answer.ts';
import { addTaskLines, type LineRequest } from '../../tasks/quick-add/add-task-lines.ts';
import { colleagueTask, forbidOn } from '../../tasks/work/colleague-tasks.ts';
import { checkMoved } from '../../tasks/work/mutate-task.ts';
import { colleagueUploaded } from '../../visibility/colleague-uploads.ts';
import { colleagueCanSeeTask } from '../../visibility/readable-tasks.ts';
import { taskForColleague } from '../../visibility/task-for-colleague.ts';
import { personOfCall, requireColleague } from '../callers/who-calls.ts';
import { readAttachments } from '../chats/messages/line-params.ts';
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

const addLine: Handler<'tasks.addLine'> = async (params, context) => {
  const { services } = context;
  const request = readLineRequest(params, await readAttachments(services, undefined, params.attachments));
  return addTaskLines(services, request, personOfCall(context));
};

const addColleagueLine: Handler<'tasks.addLine'> = async (params, context) => {
  const { services } = context;
  const { id: personId } = requireColleague(context);
  rejectUnknownParams(sentOf(params), Object.keys(params));
  const fileOf = (fileId: string) => {
    const upload = colleagueUploaded(services.db, personId, fileId) ?? rejectParam('attachments', 'files you uploaded');
    const file = services.files.get(fileId);
    return file && { ...file, ...upload };
  };
  const { quest } = params;
  if (quest && !colleagueCanSeeTask(services.db, personId, { id: quest })) throwNotFound('Task', { taskId: quest });
  const request = readLineRequest(params, await readAttachments(services, undefined, params.attachments, { fileOf }));
  const { tasks, ...rest } = await addTaskLines(services, request, personId);
  return { tasks: tasks.map((task) => taskForColleague(services, personId, task)), ...rest };
};

function readLineRequest({ text = '', ...rest }: ParamsOf<'tasks.addLine'>, attachments: Attachment[]): LineRequest {
  return { ...rest, text, attachments };
}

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
