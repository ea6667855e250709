import { setFields } from '../../../common/columns.ts';
import { humanId } from '../../../common/ids.ts';
import type { Run } from '../../../common/records/run.ts';
import type { Task } from '../../../common/records/task.ts';
import { agentOwnerOf, assigneeOf, isClosedStatus, isPaused, waitsOnTasks } from '../../../common/tasks/task-state.ts';
import type { Services } from '../../services.ts';
import { wordsOfTasks, wordsOfTurn } from '../../turns/input/words-of.ts';
import { whyEnded } from '../../turns/journal/why-ended.ts';
import { type RunErrorKind, retryNote } from '../../turns/retry-note.ts';
import { wakeOrNotify } from '../work/wake-or-notify.ts';

export interface TaskTurnEnd {
  agentId: string;
  taskId: string;
  runId: string;
  /** "stopped" is the person's stop, "interrupted" any other cut. */
  outcome: 'done' | 'failed' | 'stopped' | 'interrupted';
  progressed: boolean;
}

export function afterTaskTurn(services: Services, { agentId, taskId, runId, outcome, progressed }: TaskTurnEnd): void {
  const { tasks } = services;
  // A task that was taken away and is back before its turn has ended was not stopped by anybody.
  const wasCut = tasks.takenTurnGrace.wasCut(runId);
  const stopped = !wasCut && outcome === 'stopped';
  const task = tasks.repo.get(taskId);
  if (!task || isClosedStatus(task.status) || isPaused(task) || agentOwnerOf(task) !== agentId) return;
  if (wasCut && waitsOnTasks(task)) return;
  if (stopped) {
    tasks.pause(taskId, humanId, services.workStop.stopped ? { byStop: true } : {});
    return;
  }
  if (progressed) tasks.emit(tasks.mutate(taskId, ({ ledger }, now) => setFields(ledger, { movedAt: now })));
  if (outcome !== 'interrupted' && outcome !== 'stopped') return;
  const run = services.runs.get(runId);
  // In the words with which the turn's own wakes come back, or the agent would read it twice.
  retryTask(services, task, run && whyEnded(run) === 'shutdown' ? 'restart' : 'cut', run);
}

/** The wakes of the cut run come back too. Naming its chat lets one turn take them all. */
export function retryTask(services: Services, task: Task, cause: RunErrorKind, cutRun: Run | undefined): void {
  const owner = assigneeOf(task);
  const conversationId = cutRun?.agentId === owner ? cutRun.conversationId : undefined;
  const wokenBy = cutRun ? wordsOfTurn(services, cutRun.id) : wordsOfTasks(task);
  const note = retryNote({ cause, on: task.title });
  wakeOrNotify(services, owner, { reason: 'retry', taskId: task.id, conversationId, note, wokenBy });
}
