import { dropUndefined } from '../../../common/columns.ts';
import { sentOf } from '../../../common/fields/fields.ts';
import { rejectParam, rejectUnknownParams } from '../../../common/fields/params.ts';
import type { ParamsOf } from '../../../common/methods/methods.ts';
import type { TaskStatus } from '../../../common/records/task.ts';
import { closedStatuses, openStatuses } from '../../../common/tasks/task-state.ts';
import type { TaskFilter } from '../../tasks/store/task-filter.ts';
import type { Handler } from '../registrar.ts';

const statuses = [...openStatuses, ...closedStatuses];

export const listTasks: Handler<'tasks.list'> = (params, { services }) => {
  rejectUnknownParams(sentOf(params), Object.keys(params));
  return services.tasks.list(readTaskFilter(params, `statuses from ${statuses.join(', ')}`));
};

export const getTask: Handler<'tasks.get'> = ({ id }, { services }) => services.tasks.requireView(id);

/** `expectedStatuses` words the refusal of an unknown status. */
export function readTaskFilter(params: ParamsOf<'tasks.list'>, expectedStatuses: string): TaskFilter {
  const asStatus = (word: string): TaskStatus =>
    statuses.find((status) => status === word) ?? rejectParam('status', expectedStatuses);
  const { conversationId, assigneeId, spaceId, kind } = params;
  const status = params.status?.map(asStatus);
  return dropUndefined({ ...params, conversationId, assigneeId, spaceId, kind, status });
}
