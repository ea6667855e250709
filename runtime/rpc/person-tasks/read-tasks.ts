import { closedStatuses, openStatuses } from '../../../common/tasks/task-state.ts';
import { idFromPerson } from '../../visibility/person-ids.ts';
import { personTask } from '../../visibility/person-tasks.ts';
import { readTaskFilter } from '../tasks/tasks.ts';
import { forColleague } from './person-tasks.ts';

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
  'newest',
  'olderThan',
] as const;

export const listPersonTodos = forColleague<'todos.list'>(undefined, ({ limit }, person, { tasks }) =>
  tasks.todos(limit, person.id),
);

export const listPersonTasks = forColleague<'tasks.list'>(filterKeys, (params, person, { tasks }) => {
  const filter = readTaskFilter(params, [...openStatuses, ...closedStatuses].join(', '));
  const assigneeId = filter.assigneeId && idFromPerson(person.id, filter.assigneeId);
  return tasks.list({ ...filter, assigneeId, readableByPerson: person.id });
});

export const getPersonTask = forColleague<'tasks.get'>(undefined, ({ id }, person, services) =>
  personTask(services, person, id),
);
