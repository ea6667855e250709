import { errorText } from '../../../common/errors.ts';
import type { Task } from '../../../common/records/task.ts';
import { isClosedStatus } from '../../../common/tasks/task-state.ts';
import { joined } from '../../../common/text/wording.ts';
import { defineTool } from '../../tools/define-tool.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { refusedAfter } from '../../tools/tool-result.ts';
import { memberDisplayName } from '../../visibility/member-names.ts';
import type { TaskPatch } from '../work/changes/task-patch.ts';
import { holderOf, teamWord } from '../work/giving/work-target.ts';
import { checkUpdate } from './check-update.ts';
import { closeTask } from './close-task.ts';
import { currentTask, findTask } from './find-task.ts';
import { handOverPoints } from './hand-over-points.ts';
import { withTheirWords } from './person-time-check.ts';
import { updateFields } from './task-arguments.ts';
import { reachOfUpdate } from './task-reach.ts';
import { taskResult } from './task-result.ts';

export const updateTaskTool = defineTool({
  name: 'tasks.update',
  description:
    'Keeps a to-do or quest true: new words, a time, another owner, a wait, done or dropped. The person acts on what it says, so the moment it stops being true I change it, and I close it when it is done or no longer needed (a quest with everything in it).',
  direct: ['always'],
  fields: updateFields,
  category: 'think',
  does: 'adds',
  shows: 'theirs',
  needs: {},
  refusedNow(context, args) {
    checkUpdate(context, taskOf(context, args), args);
    return undefined;
  },
  reaches: reachOfUpdate,
  describe({ id: given, status }, context) {
    const id = given ?? currentTask(context)?.id;
    return reversibleEffect(
      joined(' ', [status === 'done' ? 'Finish' : status === 'dropped' ? 'Drop' : 'Update', id]),
      id,
    );
  },
  async run(args, context) {
    const task = taskOf(context, args);
    const { patch, newOwner, followUp, timeFrom } = checkUpdate(context, task, args);
    const done: string[] = [];
    try {
      if (Object.keys(patch).length > 0) {
        writePatch(context, task, patch);
        done.push('changes saved');
      }
      const given = newOwner && (await giveOn(context, task, newOwner, args.effort));
      if (newOwner) done.push('handed over');
      const ending = isClosedStatus(args.status)
        ? closeTask(context, task, args.status, args)
        : { notHandedOver: await handOverPoints(context, task.id, args.plan) };
      return withTheirWords(taskResult(context, task.id, { followUp, ...ending, given }), timeFrom);
    } catch (error) {
      if (done.length === 0) throw error;
      return refusedAfter(done, errorText(error));
    }
  },
});

function taskOf(context: ToolContext, { id }: { id?: string }) {
  return findTask(context, id?.trim() || currentTask(context)?.id);
}

/** A to-do that takes another one in becomes a quest, but not for a move that is then refused. */
function writePatch({ services: { db, tasks }, agent }: ToolContext, task: Task, patch: TaskPatch): void {
  db.tx(() => {
    const { parentId } = patch;
    if (parentId && tasks.require(parentId).kind === 'todo') tasks.update(parentId, { kind: 'quest' }, agent.id);
    tasks.update(task.id, patch, agent.id);
  });
}

async function giveOn({ services, agent }: ToolContext, { id }: Task, to: string, effort: string | undefined) {
  const { tasks } = services;
  await tasks.give(id, to, agent.id, { effort });
  if (to === teamWord) await tasks.placed(id, effort ? { effort } : undefined, agent.id);
  const owner = holderOf(tasks.require(id));
  if (owner === agent.id) return undefined;
  return `${memberDisplayName(services, owner)} owns it now – it left my quests (a list further up in this session is older). I hear how it ends; tasks.list {given: true} shows it.`;
}
