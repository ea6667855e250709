import { setFields } from '../../../common/columns.ts';
import type { Task } from '../../../common/records/task.ts';
import { agentOwnerOf } from '../../../common/tasks/task-state.ts';
import type { Services } from '../../services.ts';

interface Failure {
  agentId: string;
  runId: string;
  why: string;
}

/** The agent tries it again by itself: until then the task says why, and when. */
export function noteNextTry(services: Services, taskId: string, { agentId, why }: Failure, next: number): void {
  const { tasks } = services;
  const task = tasks.repo.get(taskId);
  if (task?.status !== 'open' || agentOwnerOf(task) !== agentId) return;
  tasks.emit(tasks.mutate(taskId, ({ ledger }, at) => setFields(ledger, { failed: { why, at, next } })));
}

/** Nobody goes on with it by itself: it waits for the person, among all else that needs them. */
export function giveUpWork(services: Services, taskId: string, { agentId, runId, why }: Failure, who: string): void {
  const { tasks } = services;
  const task = tasks.repo.get(taskId);
  if (task?.status !== 'open' || agentOwnerOf(task) !== agentId) return;
  const parked = tasks.mutate(taskId, (draft, since) => {
    setFields(draft, { status: 'waiting', waitingOn: { on: 'who', who, why, since, gaveUp: runId } });
    delete draft.ledger.failed;
  });
  tasks.emit(parked);
}

/** A turn on it ended well, or somebody has it tried again. */
export function takeUpFailedWork({ tasks }: Pick<Services, 'tasks'>, taskId: string): void {
  const task = tasks.repo.get(taskId);
  if (!task || !(hasGivenUp(task) || task.ledger.failed)) return;
  const open = tasks.mutate(taskId, (draft) => {
    if (hasGivenUp(draft)) setFields(draft, { status: 'open', waitingOn: undefined });
    delete draft.ledger.failed;
  });
  tasks.emit(open);
}

function hasGivenUp({ status, waitingOn }: Task): boolean {
  return status === 'waiting' && waitingOn?.gaveUp !== undefined;
}
