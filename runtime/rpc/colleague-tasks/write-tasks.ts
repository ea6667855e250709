import { declineFromReason } from '../../../common/blocks/answers/decline.ts';
import { throwNotFound } from '../../../common/errors.ts';
import { sentOf } from '../../../common/fields/fields.ts';
import { readParams, rejectUnknownParams } from '../../../common/fields/params.ts';
import { colleaguesPatch } from '../../../common/methods/task-fields.ts';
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

const newTask = {
  conversationId: true,
  kind: true,
  title: true,
  notes: true,
  at: true,
  minutes: true,
  priority: true,
  doneWhen: true,
  plan: true,
  to: true,
  dependsOn: false,
  parentId: true,
  widget: false,
  clientId: true,
  private: false,
};

export const createColleagueTask = forColleague<'tasks.create'>(newTask, (params, colleague, services) => {
  const { conversationId } = params;
  if (conversationId && !colleagueChatAccess(services.db, colleague.id, conversationId))
    throwNotFound('Chat', { conversationId });
  if (params.parentId) colleagueTask(services, colleague, params.parentId);
  return services.tasks.createTo(readNewTask(params, colleague.id), colleagueTarget(colleague, params));
});

export const updateColleagueTask = forColleague<'tasks.update'>(
  { id: true, rev: true, patch: true, pasted: true },
  (params, colleague, services) => {
    const task = colleagueTask(services, colleague, params.id);
    requireOwnTask(task, colleague);
    rejectUnknownParams(readParams(sentOf(params).patch), colleaguesPatch, 'patch');
    return updateAsColleague(services, colleague, task.id, params.patch, params.rev);
  },
);

export const undoColleagueTask = forColleague<'tasks.undo'>(
  { id: true, changeId: true },
  (params, colleague, services) => {
    const task = colleagueTask(services, colleague, params.id);
    requireOwnTask(task, colleague);
    return services.tasks.undo(task.id, colleague.id, params.changeId);
  },
);

/** The owner alone makes others' words their own by reading them. */
const given = { id: true, to: true, note: true, seenRev: true };

export const giveColleagueTask = forColleague<'tasks.give'>(given, (params, colleague, services) => {
  const task = colleagueTask(services, colleague, params.id);
  const to = colleagueTarget(colleague, params);
  const takesTeamWork = task.assigneeKind === 'team' && to === colleague.id;
  if (!takesTeamWork) requireOwnTask(task, colleague);
  return services.tasks.give(task.id, to, colleague.id, { note: params.note });
});

const ending = {
  id: true,
  status: true,
  answer: true,
  note: true,
  clientId: true,
  doneCount: true,
  movedAt: true,
  wording: true,
  pasted: true,
};

export const finishColleagueTask = forColleague<'tasks.finish'>(ending, async (params, colleague, services) => {
  const said = readEnding(params);
  const task = colleagueTask(services, colleague, params.id);
  const { id: taskId } = task;
  checkMoved(task, said.status, params.movedAt);
  const photos = await photosOfAnswer(services, { taskId, answer: said.answer });
  return untilHeard(services, (onWay) =>
    finishAsColleague(services, colleague, taskId, { ...said, sent: { ...said.sent, photos, onWay } }),
  );
});

export const declineColleagueTodo = forColleague<'todos.decline'>(
  { id: true, reason: true, clientId: true, movedAt: true },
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
