import { dropUndefined } from '../../../common/columns.ts';
import type { JsonObject } from '../../../common/json.ts';
import { holderOf, teamWord } from '../../../common/tasks/task-state.ts';
import { displayNameOf } from '../../tools/chat-context.ts';
import type { ToolContext } from '../../tools/tool-context.ts';

/** What tasks.add and tasks.update answer: the task as it stands now. */
export function taskResult(context: ToolContext, taskId: string, extra: JsonObject): JsonObject {
  const task = context.services.tasks.requireView(taskId);
  const owner = holderOf(task);
  const { routed } = task.ledger;
  return dropUndefined({
    ok: true,
    taskId,
    kind: task.kind,
    owner: ownerLabel(context, owner),
    status: task.status,
    routed: (routed?.to === owner && routed.why) || undefined,
    quest: task.parentId,
    outcome:
      context.fromPc === undefined ? undefined : `Nobody tells me how it ends: tasks.list {id: "${taskId}"} here does.`,
    ...extra,
  });
}

function ownerLabel(context: ToolContext, owner: string): string {
  if (owner === context.agent.id) return 'me';
  return owner === teamWord ? teamWord : `${displayNameOf(context, owner)} (${owner})`;
}
