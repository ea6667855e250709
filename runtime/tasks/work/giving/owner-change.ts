// What the old and the new owner of a task hear when it changes hands.

import type { Task } from '../../../../common/records/task.ts';
import { agentOwnerOf, assigneeOf, isPaused } from '../../../../common/tasks/task-state.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { plainSnippet } from '../../../../common/text/plain-text.ts';
import { guardedAsync } from '../../../../machine/log/log.ts';
import { memberDisplayName } from '../../../org/member-names.ts';
import type { Services } from '../../../services.ts';
import { wordsOfTasks } from '../../../turns/input/words-of.ts';
import { stopTaskTurns } from '../taken/stop-task-turns.ts';
import { quotedTitle } from '../texts.ts';
import { wakeOrNotify } from '../wake-or-notify.ts';

export function releaseFormerOwner(services: Services, before: Task, after: Task, by: string): void {
  const former = agentOwnerOf(before);
  if (!former || former === after.assigneeId) return;
  services.wakes.cancel(former, { taskId: after.id });
  stopTaskTurns(services, after, by);
}

/** A task for the team is placed first; its owner is told once it has one. */
export function tellNewOwner(services: Services, task: Task, by: string): void {
  if (isPaused(task)) return;
  const owner = assigneeOf(task);
  const giver = memberDisplayName(services, by);
  if (task.assigneeKind === 'team') {
    services.db.afterCommit(() => void placeTask(services, task.id));
  } else if (task.assigneeKind === 'agent') {
    if (owner === by && (task.kind === 'quest' || services.tasks.isRunning(task.id, owner))) return;
    const note =
      owner === by ? undefined : `${giver} gave me ${quotedTitle(task, 120)}.${whereItStands(services, task)}`;
    wakeOrNotify(services, owner, { reason: 'task', taskId: task.id, note, wokenBy: wordsOfTasks(task) });
  } else if (owner !== by) {
    const title = `${giver}: ${cutText(task.title, 80)}`;
    wakeOrNotify(services, owner, { kind: 'todo', title, body: plainSnippet(task.notes, 160), taskId: task.id });
  }
}

/** A search finds no other agent's notes, so whoever takes over from an archived one is told where they lie. */
function whereItStands({ org }: Services, { ledger }: Task): string {
  const former = org.get(ledger.left?.at(-1)?.by ?? '');
  if (!former) return '';
  const { id, name } = former;
  return ` ${name} had it before: agents.log (${id}) shows how far the work is, memory.browse (agents/${id}) what ${name} noted.`;
}

export async function placeTask({ log, ownership }: Services, taskId: string): Promise<void> {
  await guardedAsync(log, 'placing a task failed', () => ownership.place(taskId), { taskId });
}
