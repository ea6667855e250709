import { readId, readOptionalNumber, readOptionalString } from '../../../common/fields/params.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { readTaskPatch } from '../tasks/task-params.ts';
import { forColleague, personTarget, personTask, requireOwnTask } from './person-tasks.ts';

const patchKeys = ['title', 'notes', 'at', 'minutes', 'priority', 'doneWhen', 'plan', 'status', 'parentId'];

const update = forColleague(['id', 'rev', 'patch'], (params, person, services) => {
  const task = personTask(services, person, readId(params));
  requireOwnTask(task, person);
  const patch = readTaskPatch(params.patch, patchKeys);
  if (patch.parentId) personTask(services, person, patch.parentId);
  return services.tasks.update(task.id, patch, person.id, readOptionalNumber(params, 'rev', { min: 0 }));
});

const undo = forColleague(['id', 'changeId'], (params, person, services) => {
  const task = personTask(services, person, readId(params));
  requireOwnTask(task, person);
  return services.tasks.undo(task.id, person.id, readOptionalString(params, 'changeId', { max: 40 }));
});

const give = forColleague(['id', 'to', 'note'], (params, person, services) => {
  const task = personTask(services, person, readId(params));
  const to = personTarget(person, params);
  const takesTeamWork = task.assigneeKind === 'team' && to === person.id;
  if (!takesTeamWork) requireOwnTask(task, person);
  const note = readOptionalString(params, 'note', { max: 4000, multiline: true });
  return services.tasks.give(task.id, to, person.id, { note });
});

export function addPersonTaskChanges(registry: RpcRegistry): void {
  registry.addPerson('tasks.update', update);
  registry.addPerson('tasks.undo', undo);
  registry.addPerson('tasks.give', give);
}
