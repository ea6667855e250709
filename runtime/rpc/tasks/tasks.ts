import { answerWithNote } from '../../../common/blocks/answers/decline.ts';
import { newBlock } from '../../../common/blocks/normalize/normalize-block.ts';
import { dropUndefined } from '../../../common/columns.ts';
import { sentOf } from '../../../common/fields/fields.ts';
import { rejectParam, rejectUnknownParams } from '../../../common/fields/params.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { ParamsOf } from '../../../common/methods/methods.ts';
import type { TaskStatus } from '../../../common/records/task.ts';
import { closedStatuses, openStatuses } from '../../../common/tasks/task-state.ts';
import { nextMorning } from '../../../common/time/next-morning.ts';
import { withAnswerSecrets } from '../../security/answer-secrets.ts';
import { personZone } from '../../storage/person-zone.ts';
import { photosOfAnswer, untilHeard } from '../../tasks/asks/answer-ask.ts';
import type { TaskFilter } from '../../tasks/store/task-filter.ts';
import type { NewTask } from '../../tasks/work/changes/create-task.ts';
import { checkMoved } from '../../tasks/work/mutate-task.ts';
import { personOfCall } from '../callers/who-calls.ts';
import type { Handler } from '../registrar.ts';

/** So many come at once when nobody says how many. */
export const todosAtOnce = 50;
const tasksAtOnce = 200;

const statuses = [...openStatuses, ...closedStatuses];

export const listTasks: Handler<'tasks.list'> = (params, { services }) => {
  rejectUnknownParams(sentOf(params), Object.keys(params));
  return services.tasks.list(readTaskFilter(params, `statuses from ${statuses.join(', ')}`));
};

export const getTask: Handler<'tasks.get'> = ({ id, workedSince }, { services }) => {
  const task = services.tasks.requireView(id);
  if (workedSince === undefined) return task;
  return {
    ...task,
    workedMs: services.runs.msOn(
      [task, ...task.steps].map((one) => one.id),
      workedSince,
    ).onThisPc,
  };
};

/** `expectedStatuses` words the refusal of an unknown status. */
export function readTaskFilter(params: ParamsOf<'tasks.list'>, expectedStatuses: string): TaskFilter {
  const asStatus = (word: string): TaskStatus =>
    statuses.find((status) => status === word) ?? rejectParam('status', expectedStatuses);
  const { conversationId, assigneeId, spaceId, kind, limit = tasksAtOnce } = params;
  const status = params.status?.map(asStatus);
  return dropUndefined({ ...params, conversationId, assigneeId, spaceId, kind, status, limit });
}

export const createTask: Handler<'tasks.create'> = (params, context) => {
  rejectUnknownParams(sentOf(params), Object.keys(params));
  const { to = 'me' } = params;
  return context.services.tasks.createTo(readNewTask(params, personOfCall(context)), to);
};

export function readNewTask(params: ParamsOf<'tasks.create'>, createdBy: string): NewTask {
  const { to: _, ...given } = params;
  return { ...given, createdBy, widget: readWidget(given.widget) };
}

function readWidget(widget: JsonObject | undefined): JsonObject | undefined {
  if (!widget) return undefined;
  const result = newBlock(widget);
  return result.ok ? result.block : rejectParam('widget', `a valid block (${result.error})`);
}

export const updateTask: Handler<'tasks.update'> = (params, context) => {
  const { tasks } = context.services;
  const { id } = tasks.require(params.id);
  const { rev, patch, pasted } = params;
  return tasks.update(id, { ...patch, pasted }, personOfCall(context), rev);
};

export const giveTask: Handler<'tasks.give'> = ({ id, to, note, seenRev }, context) => {
  const { tasks } = context.services;
  return tasks.give(tasks.require(id).id, to, personOfCall(context), { note, seenRev });
};

export const undoTask: Handler<'tasks.undo'> = (params, context) => {
  const { tasks } = context.services;
  return tasks.undo(tasks.require(params.id).id, personOfCall(context), params.changeId);
};

export const handOverItem: Handler<'tasks.handOverItem'> = async (params, context) => {
  const { tasks } = context.services;
  const { id } = tasks.require(params.id);
  await tasks.handOverItem(id, params.itemId, params.to, personOfCall(context));
  return tasks.requireView(id);
};

export const runTaskAgain: Handler<'tasks.runAgain'> = (params, context) => {
  const { tasks } = context.services;
  return tasks.runAgain(tasks.require(params.id).id, personOfCall(context), { title: params.title });
};

export const deleteTask: Handler<'tasks.delete'> = ({ id }, context) => {
  const { tasks } = context.services;
  tasks.remove(tasks.require(id).id, personOfCall(context));
  return { ok: true };
};

export const finishTask: Handler<'tasks.finish'> = async (params, context) => {
  const { services, secure, scope } = context;
  const { tasks } = services;
  const by = personOfCall(context);
  const { status, answer: given, note, summary, sent } = readEnding(params);
  const task = tasks.require(params.id);
  const { id: taskId, widget } = task;
  checkMoved(task, status, params.movedAt);

  const photos = widget && (await photosOfAnswer(services, { taskId, answer: given }));
  // Whichever way it ends, the answer is stored: a password in it goes to the vault first.
  return withAnswerSecrets(services, { taskId }, given, { secure, scope }, (answer) => {
    if (!widget || status !== 'done') return tasks.finish(taskId, { status, summary, answer }, by);
    const input = { taskId, answer: answerWithNote(answer, note), by, photos, ...sent };
    return untilHeard(services, (onWay) => tasks.answer({ ...input, onWay }) ?? tasks.requireView(taskId));
  });
};

/** What a caller says with the end of a task. */
export function readEnding(params: ParamsOf<'tasks.finish'>) {
  const { status = 'done', answer, note: typed, clientId, doneCount, wording, pasted } = params;
  const note = typed?.trim() || undefined;
  const summary = note ?? (status === 'done' ? 'Done' : 'Dropped');
  return {
    status,
    answer,
    note,
    summary,
    sent: { clientId, doneCount, wording, pasted },
  };
}

export const answerTaskCard: Handler<'tasks.answerCard'> = (params, context) =>
  untilHeard(context.services, (onWay) =>
    context.services.tasks.answerCard({ ...params, onWay }, personOfCall(context)),
  );

export const putCardOff: Handler<'tasks.laterCard'> = ({ ids, until }, context) => {
  const { tasks, clock } = context.services;
  const later = until ?? nextMorning(clock.now(), personZone(context.services));
  return tasks.laterCard(ids, later, personOfCall(context));
};
