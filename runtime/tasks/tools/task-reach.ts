import { attempt } from '../../../common/attempt.ts';
import { holderOf, rootTaskId } from '../../../common/tasks/task-state.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import type { Reach } from '../../visibility/whom-it-reaches.ts';
import { currentTask, findTask, questTarget } from './find-task.ts';
import { readOwner } from './read-arguments.ts';
import type { AddArgs, UpdateArgs } from './task-arguments.ts';

/** Whoever holds what is written, or reads in the room of its quest. */
export function reachOfNew(args: AddArgs, context: ToolContext): Reach {
  const { again, quest } = args;
  if (again?.trim()) return reachOf(context, args, [again]);
  const questId = quest?.trim() === 'new' ? undefined : questTarget(context, quest);
  return reachOf(context, args, questId ? [questId] : []);
}

export function reachOfUpdate(args: UpdateArgs, context: ToolContext): Reach {
  const { id, quest } = args;
  const questId = quest === undefined ? undefined : questTarget(context, quest);
  return reachOf(context, args, [id?.trim() || currentTask(context)?.id, ...(questId ? [questId] : [])]);
}

function reachOf(
  context: ToolContext,
  { for: owner, plan = [] }: { for?: string; plan?: readonly { for?: string }[] },
  ids: readonly (string | undefined)[],
): Reach {
  const tasks = ids.map((id) => findTask(context, id));
  const named = [owner, ...plan.map((point) => point.for)];
  // A name that fits nobody is refused where the work is given.
  const owners = named.flatMap((name) => attempt(() => readOwner(context, name)) ?? []);
  return {
    people: [...owners, ...tasks.map(holderOf)],
    chats: tasks.map(rootTaskId),
  };
}
