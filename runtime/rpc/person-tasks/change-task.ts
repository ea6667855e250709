import { sentOf } from '../../../common/fields/fields.ts';
import { readParams, rejectUnknownParams } from '../../../common/fields/params.ts';
import { personTask, requireOwnTask, updateAsPerson } from '../../visibility/person-tasks.ts';
import { forColleague, personTarget } from './person-tasks.ts';

const patchKeys = ['title', 'notes', 'at', 'minutes', 'priority', 'doneWhen', 'plan', 'status', 'parentId'];

export const updatePersonTask = forColleague<'tasks.update'>(['id', 'rev', 'patch'], (params, person, services) => {
  const task = personTask(services, person, params.id);
  requireOwnTask(task, person);
  rejectUnknownParams(readParams(sentOf(params).patch), patchKeys, 'patch');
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
