import { normalizeBlock } from '../../../common/blocks/normalize/normalize-block.ts';
import { sentOf } from '../../../common/fields/fields.ts';
import { rejectParam, rejectUnknownParams } from '../../../common/fields/params.ts';
import { humanId } from '../../../common/ids.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { ParamsOf } from '../../../common/methods/methods.ts';
import type { NewTask } from '../../tasks/work/changes/new-task.ts';
import type { Handler } from '../registrar.ts';

export const createTask: Handler<'tasks.create'> = (params, { services }) => {
  rejectUnknownParams(sentOf(params), Object.keys(params));
  const { to = 'me' } = params;
  return services.tasks.createTo(readNewTask(params, humanId), to);
};

export function readNewTask(params: ParamsOf<'tasks.create'>, createdBy: string): NewTask {
  const { conversationId, title, notes, kind, plan, at, minutes, priority, doneWhen, parentId, clientId } = params;
  const content = { title, notes, kind, plan, at, minutes, priority, doneWhen, private: params.private };
  return {
    createdBy,
    conversationId,
    parentId,
    clientId,
    ...content,
    dependsOn: params.dependsOn,
    widget: readWidget(params.widget),
  };
}

function readWidget(widget: JsonObject | undefined): JsonObject | undefined {
  if (!widget) return undefined;
  const result = normalizeBlock(widget);
  return result.ok ? result.block : rejectParam('widget', `a valid block (${result.error})`);
}
