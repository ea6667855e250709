import { normalizeBlock } from '../../../common/blocks/normalize/normalize-block.ts';
import {
  type Params,
  readOptionalBoolean,
  readOptionalId,
  readOptionalObject,
  readOptionalString,
  readString,
  rejectParam,
  rejectUnknownParams,
} from '../../../common/fields/params.ts';
import { humanId } from '../../../common/ids.ts';
import type { JsonObject } from '../../../common/json.ts';
import { taskKinds } from '../../../common/tasks/task-state.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import type { NewTask } from '../../tasks/work/changes/new-task.ts';
import { is, nullable, takes } from '../schema.ts';
import { maxTarget, maxTitle, taskField } from './task-params.ts';

const fields = {
  conversationId: nullable(is.id),
  kind: nullable(is.oneOf(taskKinds)),
  title: is.text(),
  notes: nullable(is.text()),
  plan: nullable(is.list(is.text())),
  to: nullable(is.text()),
  at: nullable(is.integer()),
  minutes: nullable(is.integer()),
  priority: nullable(is.integer()),
  doneWhen: nullable(is.text()),
  dependsOn: nullable(is.list(is.id)),
  parentId: nullable(is.id),
  widget: nullable(is.object()),
  clientId: nullable(is.text()),
  private: nullable(is.boolean),
};

const createParams = takes('Makes a quest or a to-do for "me", "team", an agent or a colleague.', fields, ['title']);

export function addCreateTask(registry: RpcRegistry): void {
  registry.add('tasks.create', { agent: 'open', params: createParams }, (params, { services }) => {
    rejectUnknownParams(params, Object.keys(fields));
    const to = readOptionalString(params, 'to', { max: maxTarget }) ?? 'me';
    return services.tasks.createTo(readNewTask(params, humanId), to);
  });
}

export function readNewTask(params: Params, createdBy: string): NewTask {
  return {
    createdBy,
    conversationId: readOptionalId(params, 'conversationId'),
    title: readString(params, 'title', { max: maxTitle }),
    notes: taskField.notes(params),
    kind: taskField.kind(params),
    plan: taskField.plan(params),
    at: taskField.at(params),
    minutes: taskField.minutes(params),
    priority: taskField.priority(params),
    private: readOptionalBoolean(params, 'private'),
    doneWhen: taskField.doneWhen(params),
    parentId: readOptionalId(params, 'parentId'),
    clientId: taskField.clientId(params),
    dependsOn: taskField.dependsOn(params),
    widget: readWidget(params),
  };
}

function readWidget(params: Params): JsonObject | undefined {
  const widget = readOptionalObject(params, 'widget');
  if (!widget) return undefined;
  const result = normalizeBlock(widget);
  return result.ok ? result.block : rejectParam('widget', `a valid block (${result.error})`);
}
