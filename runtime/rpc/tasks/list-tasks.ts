import { dropUndefined } from '../../../common/columns.ts';
import {
  type Params,
  readId,
  readOptionalBoolean,
  readOptionalEnum,
  readOptionalId,
  readOptionalNumber,
  readOptionalString,
  readOptionalStringList,
  rejectParam,
  rejectUnknownParams,
} from '../../../common/fields/params.ts';
import type { TaskStatus } from '../../../common/records/task.ts';
import { closedStatuses, openStatuses, taskKinds } from '../../../common/tasks/task-state.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import type { TaskFilter } from '../../tasks/store/task-filter.ts';
import { is, nullable, takes } from '../schema.ts';
import { maxTarget, taskField } from './task-params.ts';

const statuses = [...openStatuses, ...closedStatuses];
const assigneeKinds = ['team', 'agent', 'human'] as const;

const filters = {
  conversationId: nullable(is.id),
  kind: nullable(is.oneOf(taskKinds)),
  status: nullable(is.list(is.text())),
  assigneeKind: nullable(is.oneOf(assigneeKinds)),
  assigneeId: nullable(is.id),
  spaceId: nullable(is.id),
  search: nullable(is.text()),
  includeSteps: nullable(is.boolean),
  limit: nullable(is.integer()),
  completedSince: nullable(is.integer()),
  givenBy: nullable(is.text()),
};

const listParams = takes('Lists quests and loose to-dos; with includeSteps, the to-dos inside quests too.', filters);
const getParams = takes('Gives one task with its to-dos.', { id: is.id }, ['id']);

export function addTaskReads(registry: RpcRegistry): void {
  registry.add('tasks.list', { agent: 'open', params: listParams }, (params, { services }) => {
    rejectUnknownParams(params, Object.keys(filters));
    return services.tasks.list(readTaskFilter(params, `statuses from ${statuses.join(', ')}`));
  });

  registry.add('tasks.get', { agent: 'open', params: getParams }, (params, { services }) =>
    services.tasks.requireView(readId(params)),
  );
}

/** `expectedStatuses` words the refusal of an unknown status. */
export function readTaskFilter(params: Params, expectedStatuses: string): TaskFilter {
  const asStatus = (word: string): TaskStatus =>
    statuses.find((status) => status === word) ?? rejectParam('status', expectedStatuses);
  return dropUndefined({
    conversationId: readOptionalId(params, 'conversationId'),
    assigneeId: readOptionalId(params, 'assigneeId'),
    spaceId: readOptionalId(params, 'spaceId'),
    kind: taskField.kind(params),
    status: readOptionalStringList(params, 'status', { maxItems: statuses.length, max: 20 })?.map(asStatus),
    assigneeKind: readOptionalEnum(params, 'assigneeKind', assigneeKinds),
    search: readOptionalString(params, 'search', { max: 200, allowEmpty: true }),
    includeSteps: readOptionalBoolean(params, 'includeSteps'),
    limit: readOptionalNumber(params, 'limit', { min: 1, max: 1000 }),
    completedSince: readOptionalNumber(params, 'completedSince', { min: 0 }),
    givenBy: readOptionalString(params, 'givenBy', { max: maxTarget }),
  });
}
