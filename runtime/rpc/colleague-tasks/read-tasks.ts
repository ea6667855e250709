import { closedStatuses, openStatuses } from '../../../common/tasks/task-state.ts';
import { colleagueTask } from '../../tasks/work/colleague-tasks.ts';
import { idFromColleague } from '../../visibility/ids-for-colleague.ts';
import { readTaskFilter, todosAtOnce } from '../tasks/tasks.ts';
import { forColleague } from './task-method-for-colleague.ts';

const filterFields = {
  conversationId: true,
  kind: false,
  status: true,
  assigneeKind: true,
  assigneeId: true,
  spaceId: true,
  search: true,
  includeSteps: true,
  limit: true,
  skip: true,
  completedSince: true,
  completedBefore: true,
  givenBy: false,
  newest: true,
  olderThan: true,
};

export const listColleagueTodos = forColleague<'todos.list'>(
  undefined,
  ({ limit = todosAtOnce, skip }, colleague, { tasks }) => tasks.todos(limit, colleague.id, skip),
);

export const listColleagueTasks = forColleague<'tasks.list'>(filterFields, (params, colleague, { tasks }) => {
  const filter = readTaskFilter(params, [...openStatuses, ...closedStatuses].join(', '));
  const assigneeId = filter.assigneeId && idFromColleague(colleague.id, filter.assigneeId);
  return tasks.list({ ...filter, assigneeId, readableByColleague: colleague.id });
});

export const getColleagueTask = forColleague<'tasks.get'>(undefined, ({ id }, colleague, services) =>
  colleagueTask(services, colleague, id),
);
