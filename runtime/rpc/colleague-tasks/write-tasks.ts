import { declineFromReason } from '../../../common/blocks/answers/decline.ts';
import { throwNotFound } from '../../../common/errors.ts';
import { sentOf } from '../../../common/fields/fields.ts';
import { readParams, rejectUnknownParams } from '../../../common/fields/params.ts';
import { colleaguesPatch, newTaskFields } from '../../../common/methods/task-fields.ts';
import { photosOfAnswer, untilHeard } from '../../tasks/asks/answer-ask.ts';
import {
  colleagueTask,
  finishAsColleague,
  forbidOn,
  requireOwnTask,
  updateAsColleague,
} from '../../tasks/work/colleague-tasks.ts';
import { checkMoved } from '../../tasks/work/mutate-task.ts';
import { colleagueChatAccess } from '../../visibility/chat-access.ts';
import { readEnding, readNewTask } from '../tasks/tasks.ts';
import { colleagueTarget, forColleague } from './task-method-for-colleague.ts';

const written = Object.keys(newTaskFields) as (keyof typeof newTaskFields)[];
const keys = ['conversationId', 'kind', 'plan', 'to', 'parentId', 'clientId', ...written] as const;

export const createColleagueTask = forColleague<'tasks.create'>(keys, (params, colleague, services) => {
  const { conversationId } = params;
  if (conversationId && !colleagueChatAccess(services.db, colleague.id, conversationId))
    throwNotFound('Chat', { conversationId });
  if (params.parentId) colleagueTask(services, colleague, params.parentId);
  return services.tasks.createTo(readNewTask(params, colleague.id), colleagueTarget(colleague, params));
});

export const updateColleagueTask = forColleague<'tasks.update'>(
  ['id', 'rev', 'patch', 'pasted'],
  (params, colleague, services) => {
    const task = colleagueTask(services, colleague, params.id);
    requireOwnTask(task, colleague);
    rejectUnknownParams(readParams(sentOf(params).patch), colleaguesPatch, 'patch');
    return updateAsColleague(services, colleague, task.id, params.patch, params.rev);
  },
);

export const undoColleagueTask = forColleague<'tasks.undo'>(['id', 'changeId'], (params, colleague, services) => {
  const task = colleagueTask(services, colleague, params.id);
  requireOwnTask(task, colleague);
  return services.tasks.undo(task.id, colleague.id, params.changeId);
});

export const giveColleagueTask = forColleague<'tasks.give'>(['id', 'to', 'note'], (params, colleague, services) => {
  const task = colleagueTask(services, colleague, params.id);
  const to = colleagueTarget(colleague, params);
  const takesTeamWork = task.assigneeKind === 'team' && to === colleague.id;
  if (!takesTeamWork) requireOwnTask(task, colleague);
  return services.tasks.give(task.id, to, colleague.id, { note: params.note });
});

const finishKeys = ['id', 'status', 'answer', 'note', 'clientId', 'doneCount', 'movedAt', 'wording', 'pasted'] as const;

export const finishColleagueTask = forColleague<'tasks.finish'>(finishKeys, async (params, colleague, services) => {
  const ending = readEnding(params);
  const task = colleagueTask(services, colleague, params.id);
  const { id: taskId } = task;
  checkMoved(task, ending.status, params.movedAt);
  const photos = await photosOfAnswer(services, { taskId, answer: ending.answer });
  return untilHeard(services, (onWay) =>
    finishAsColleague(services, colleague, taskId, { ...ending, sent: { ...ending.sent, photos, onWay } }),
  );
});

export const declineColleagueTodo = forColleague<'todos.decline'>(
  ['id', 'reason', 'clientId', 'movedAt'],
  (params, colleague, services) => {
    const task = colleagueTask(services, colleague, params.id);
    if (task.assigneeId !== colleague.id) forbidOn(task, 'Only your own to-dos can be declined.');
    checkMoved(task, 'dropped', params.movedAt);
    const { reason, clientId } = params;
    const answer = declineFromReason(reason);
    const input = { taskId: task.id, answer, by: colleague.id, clientId, decline: true };
    return untilHeard(services, (onWay) => services.tasks.answer({ ...input, onWay }) ?? task);
  },
);
