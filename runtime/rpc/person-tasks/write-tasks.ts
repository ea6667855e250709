import { declineFromReason } from '../../../common/blocks/answers/decline.ts';
import { throwNotFound } from '../../../common/errors.ts';
import { sentOf } from '../../../common/fields/fields.ts';
import { readParams, rejectUnknownParams } from '../../../common/fields/params.ts';
import { changeable, colleaguesPatch } from '../../../common/methods/task-fields.ts';
import { personChatAccess } from '../../visibility/chat-access.ts';
import { finishAsPerson, forbidOn, personTask, requireOwnTask, updateAsPerson } from '../../visibility/person-tasks.ts';
import { readEnding, readNewTask } from '../tasks/tasks.ts';
import { forColleague, personTarget } from './person-tasks.ts';

const keys = ['conversationId', 'kind', 'plan', 'to', 'parentId', 'clientId', ...Object.values(changeable)] as const;

export const createPersonTask = forColleague<'tasks.create'>(keys, (params, person, services) => {
  const { conversationId } = params;
  if (conversationId && !personChatAccess(services.db, person.id, conversationId))
    throwNotFound('Chat', { conversationId });
  if (params.parentId) personTask(services, person, params.parentId);
  return services.tasks.createTo(readNewTask(params, person.id), personTarget(person, params));
});

export const updatePersonTask = forColleague<'tasks.update'>(['id', 'rev', 'patch'], (params, person, services) => {
  const task = personTask(services, person, params.id);
  requireOwnTask(task, person);
  rejectUnknownParams(readParams(sentOf(params).patch), colleaguesPatch, 'patch');
  return updateAsPerson(services, person, task.id, params.patch, params.rev);
});

export const undoPersonTask = forColleague<'tasks.undo'>(['id', 'changeId'], (params, person, services) => {
  const task = personTask(services, person, params.id);
  requireOwnTask(task, person);
  return services.tasks.undo(task.id, person.id, params.changeId);
});

export const givePersonTask = forColleague<'tasks.give'>(['id', 'to', 'note'], (params, person, services) => {
  const task = personTask(services, person, params.id);
  const to = personTarget(person, params);
  const takesTeamWork = task.assigneeKind === 'team' && to === person.id;
  if (!takesTeamWork) requireOwnTask(task, person);
  return services.tasks.give(task.id, to, person.id, { note: params.note });
});

const finishKeys = ['id', 'status', 'answer', 'note', 'clientId', 'doneCount'] as const;

export const finishPersonTask = forColleague<'tasks.finish'>(finishKeys, (params, person, services) =>
  finishAsPerson(services, person, params.id, readEnding(params)),
);

export const declinePersonTodo = forColleague<'todos.decline'>(
  ['id', 'reason', 'clientId'],
  (params, person, services) => {
    const task = personTask(services, person, params.id);
    if (task.assigneeId !== person.id) forbidOn(task, 'Only your own to-dos can be declined.');
    const { reason, clientId } = params;
    const answer = declineFromReason(reason);
    return services.tasks.answer({ taskId: task.id, answer, by: person.id, clientId, decline: true }) ?? task;
  },
);
