import { normalizeBlock } from '../../../common/blocks/normalize/normalize-block.ts';
import { humanId } from '../../../common/ids.ts';
import type { JsonObject } from '../../../common/json.ts';
import { taskKinds } from '../../../common/tasks/task-state.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import type { NewTask } from '../../tasks/work/changes/new-task.ts';
import {
  type Params,
  readOptionalBoolean,
  readOptionalId,
  readOptionalObject,
  readOptionalString,
  readString,
  rejectParam,
  rejectUnknownParams,
} from '../params.ts';
import { is, orNull, takes } from '../schema.ts';
import { maxTarget, maxTitle, taskField } from './task-params.ts';

const fields = {
  conversationId: orNull(is.id),
  kind: orNull(is.oneOf(taskKinds)),
  title: is.text(),
  notes: orNull(is.text()),
  plan: orNull(is.list(is.text())),
  to: orNull(is.text()),
  at: orNull(is.integer()),
  minutes: orNull(is.integer()),
  priority: orNull(is.integer()),
  doneWhen: orNull(is.text()),
  dependsOn: orNull(is.list(is.id)),
  parentId: orNull(is.id),
  widget: orNull(is.object()),
  clientId: orNull(is.text()),
  private: orNull(is.boolean),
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
