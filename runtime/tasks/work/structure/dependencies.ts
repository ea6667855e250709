import { throwBadRequest, throwNotFound } from '../../../../common/errors.ts';
import type { Task } from '../../../../common/records/task.ts';
import { isClosedStatus, waitsOnTasks } from '../../../../common/tasks/task-state.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { isPrivateWork } from '../../../calendar/who/is-private-work.ts';
import type { Services } from '../../../services.ts';

export const maxDependencies = 20;
const maxChain = 1000;

/** The wanted ids without repeats. A task that is being made has no id yet. */
export function validateDependencies(
  { tasks }: Services,
  taskId: string | undefined,
  questId: string | undefined,
  wanted: readonly string[],
): string[] {
  const ids = [...new Set(wanted)];
  if (ids.length > maxDependencies) throwBadRequest(`A task can come after at most ${maxDependencies} tasks.`);
  for (const id of ids) if (!tasks.repo.get(id)) throwNotFound(`Task ${id}`, { taskId: id });

  // A set visits what is added to it on the way.
  const chain = new Set(ids);
  for (const id of chain) {
    if (chain.size > maxChain) throwBadRequest('This chain of tasks is too long to check.');
    if (id === taskId || id === questId)
      throwBadRequest('A task cannot come after itself or after a task it is part of.');
    for (const earlier of tasks.repo.get(id)?.dependsOn ?? []) chain.add(earlier);
  }
  return ids;
}

/** Writes into `task`. Work that waits on something else, or is finished, keeps its status. */
export function applyDependencies(services: Services, task: Task, ids: string[], now: number): void {
  const wait = waitsOnTasks(task) ? task.waitingOn : undefined;
  const alsoAwaited = wait?.ids?.filter((id) => !task.dependsOn?.includes(id)) ?? [];
  task.dependsOn = ids.length > 0 ? ids : undefined;
  if (!wait && task.status !== 'open') return;

  const ahead = openAmong(services, [...ids, ...alsoAwaited]);
  // Others read why a task waits, but not the title of "Only me" work.
  const isOwn = task.private || (task.assigneeKind === 'human' && !task.assigneeId);
  const name = (work: Task) => (!isOwn && isPrivateWork(services, work) ? work.id : cutText(work.title, 60));
  const why = `After: ${ahead.map(name).join(', ')}`;
  task.status = ahead.length > 0 ? 'waiting' : 'open';
  task.waitingOn =
    ahead.length > 0 ? { on: 'task', ids: ahead.map(({ id }) => id), why, since: wait?.since ?? now } : undefined;
}

/** The ids a waiting task comes after, ended or not. */
export function awaitedIds(task: Task): string[] {
  return [...(task.dependsOn ?? []), ...(task.waitingOn?.ids ?? [])];
}

export function openAmong({ tasks }: Services, ids: readonly string[]): Task[] {
  return [...new Set(ids)].flatMap((id) => tasks.repo.get(id) ?? []).filter(({ status }) => !isClosedStatus(status));
}
