import { readId, readOptionalNumber } from '../../../common/fields/params.ts';
import { closedStatuses, openStatuses } from '../../../common/tasks/task-state.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { idFromPerson } from '../../sync/visibility/person-ids.ts';
import { readTaskFilter } from '../tasks/list-tasks.ts';
import { forColleague, personTask } from './person-tasks.ts';

const filterKeys = [
  'conversationId',
  'status',
  'assigneeKind',
  'assigneeId',
  'spaceId',
  'search',
  'includeSteps',
  'limit',
  'completedSince',
];

const listTodos = forColleague(undefined, (params, person, { tasks }) =>
  tasks.todos(readOptionalNumber(params, 'limit', { min: 1, max: 200 }), person.id),
);

const listTasks = forColleague(filterKeys, (params, person, { tasks }) => {
  const filter = readTaskFilter(params, [...openStatuses, ...closedStatuses].join(', '));
  const assigneeId = filter.assigneeId && idFromPerson(person.id, filter.assigneeId);
  return tasks.list({ ...filter, assigneeId, readableByPerson: person.id });
});

const getTask = forColleague(undefined, (params, person, services) => personTask(services, person, readId(params)));

export function addPersonTaskReads(registry: RpcRegistry): void {
  registry.addPerson('todos.list', listTodos);
  registry.addPerson('tasks.list', listTasks);
  registry.addPerson('tasks.get', getTask);
}
