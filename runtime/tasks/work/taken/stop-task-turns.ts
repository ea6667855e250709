import { isHumanId } from '../../../../common/ids.ts';
import type { Task } from '../../../../common/records/task.ts';
import { agentOwnerOf, isClosedStatus } from '../../../../common/tasks/task-state.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { unrefTimers } from '../../../../common/time/timers.ts';
import { guarded, guardedAsync } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import { wakeIds } from '../../../turns/dispatch/claim-work.ts';
import { isLiveAgentId } from '../../../visibility/member-ids.ts';
import { type Wake, workReasons } from '../../wakes/wake.ts';
import { noLongerMineNote } from './taken-task-note.ts';
import { howTaskLeft, type TaskLeft } from './task-left.ts';

interface Turn {
  agentId: string;
  runId: string;
  conversationId?: string;
  taskId?: string;
}

const graceMs = 2 * minuteMs;

/** A person's word cuts the turns on a task off at once; otherwise they are told, and get a while to wind up. */
export function stopTaskTurns(services: Services, task: Task, by: string): void {
  const stop = () => (isHumanId(by) ? interruptTurns(services, task.id, by) : tellTurns(services, task, by));
  services.db.afterCommit(() => guarded(services.log, 'stopping the task turn failed', stop, { taskId: task.id }));
}

/** The task waits for others again: work on it goes on once they have ended. */
export function stopWaitingTurns(services: Services, task: Task, by: string): void {
  const stop = () => interruptTurns(services, task.id, by, 'taskWaits');
  services.db.afterCommit(() => guarded(services.log, 'stopping the task turn failed', stop, { taskId: task.id }));
}

/**
 * At a start, before any turn: the app may have ended between the change of a task and what follows from it, and would set
 * agents to work on what was dropped, or given to others.
 */
export function endTakenWork({ agents, wakes, tasks }: Services): void {
  const isOver = ({ agentId, taskId, reason }: Wake) => {
    const task = taskId && workReasons.includes(reason) ? tasks.repo.get(taskId) : undefined;
    return task && (isClosedStatus(task.status) || howTaskLeft(task, agentId));
  };
  for (const { id } of agents.list({ includeArchived: true })) wakes.done(wakeIds(wakes.list(id).filter(isOver)));
}

/** Interrupts the turns on a taken task: at once, or a told one that does not end by itself. */
export class TakenTurnGrace {
  readonly #timers = new Set<unknown>();
  readonly #cutRuns = new Set<string>();

  constructor(private readonly services: Services) {}

  /** A later turn on the same task is left alone. */
  arm(turn: Turn, by: string): void {
    const timer = unrefTimers.set(() => {
      this.#timers.delete(timer);
      guarded(
        this.services.log,
        'checking the turn on a taken task failed',
        () => this.#check(turn, by),
        logFields(turn),
      );
    }, graceMs);
    this.#timers.add(timer);
  }

  /** When the task only waits, the agent is to go on with it later, and must not take this for the person's stop. */
  cut(turn: Turn, failure: string, by: string, kind: 'turn' | 'taskWaits' = 'turn'): void {
    const { clock, log, turns } = this.services;
    const stop = { by, at: clock.now(), kind };
    const { agentId, runId, conversationId } = turn;
    this.#cutRuns.add(runId);
    const end = () =>
      kind === 'taskWaits' ? turns.cancelRun(runId, stop) : turns.interrupt(agentId, stop, conversationId);
    void guardedAsync(log, failure, end, logFields(turn));
  }

  /** Asked once, at the run's end: to the turn such a cut looks like the person's stop. */
  wasCut(runId: string): boolean {
    return this.#cutRuns.delete(runId);
  }

  stop(): void {
    for (const timer of this.#timers) unrefTimers.clear(timer);
    this.#timers.clear();
  }

  #check(told: Turn, by: string): void {
    const turn = turnsOn(this.services, told.taskId).find(
      ({ agentId, runId }) => agentId === told.agentId && runId === told.runId,
    );
    if (!turn) return;
    this.services.log.warn('the turn on a taken task did not end in time – interrupting it', logFields(turn));
    this.cut(turn, 'interrupting the turn on a taken task failed', by);
  }
}

function interruptTurns(services: Services, taskId: string, by: string, kind?: 'taskWaits'): void {
  guarded(services.log, "stopping the task's splits failed", () => services.splits.stop({ taskId }, by), { taskId });
  for (const turn of turnsOn(services, taskId).filter(({ agentId }) => agentId !== by)) {
    services.tasks.takenTurnGrace.cut(turn, 'stopping the task turn failed', by, kind);
    endClaimedWakes(services, turn);
  }
}

function tellTurns(services: Services, task: Task, by: string): void {
  for (const turn of turnsOn(services, task.id).filter(({ agentId }) => agentId !== by)) {
    const stored = services.tasks.repo.get(task.id);
    const removed: TaskLeft = { by, how: 'removed', at: services.clock.now() };
    const left = stored ? howTaskLeft(stored, turn.agentId) : agentOwnerOf(task) === turn.agentId && removed;
    if (!left) continue;

    // An archived agent's turn is stopped, and needs no note.
    const missed = () =>
      isLiveAgentId(services, turn.agentId) &&
      services.log.warn('the note that the task was taken did not reach the turn', logFields(turn));
    const note = noLongerMineNote(services, stored ?? task, left);
    const tell = async () => (await services.turns.tell(turn.agentId, turn.runId, note, missed)) === 'held' && missed();
    void guardedAsync(services.log, 'telling the task turn failed', tell, logFields(turn));
    services.tasks.takenTurnGrace.arm(turn, by);
    endClaimedWakes(services, turn);
  }
}

/** Should the turn fail or the runtime stop, they would come back and set the agent to work on the task again. */
function endClaimedWakes({ wakes }: Services, { agentId, taskId }: Turn): void {
  const claimed = wakes.list(agentId).filter((wake) => wake.claimedAt !== undefined && wake.taskId === taskId);
  wakes.done(wakeIds(claimed.filter(({ reason }) => workReasons.includes(reason))));
}

function turnsOn({ turns }: Services, taskId: string | undefined): Turn[] {
  return turns.activity().filter((turn) => turn.taskId === taskId);
}

function logFields({ taskId, agentId, runId }: Turn) {
  return { taskId, agentId, runId };
}
