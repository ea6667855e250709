import { clamp } from '../../../common/clamp.ts';
import type { Run } from '../../../common/records/run.ts';
import type { Task } from '../../../common/records/task.ts';
import { agentOwnerOf, isClosedStatus, isPaused, openStatuses } from '../../../common/tasks/task-state.ts';
import { hourMs, minuteMs, secondMs } from '../../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import { returnWorkOf } from '../../org/people/return-work.ts';
import type { Services } from '../../services.ts';
import { cameFromElsewhere } from '../../storage/arrived.ts';
import { wordsOfTurn } from '../../turns/input/words-of.ts';
import { retryNote, runErrorKind } from '../../turns/retry-note.ts';
import { wayBackKey } from '../../turns/ways-back.ts';
import { isLiveAgentId } from '../../visibility/member-ids.ts';
import { postAskLine } from '../asks/post-ask-line.ts';
import { archivedOwners, asksWithoutLine, goneHolders, returnedOwners } from '../store/watched-work.ts';
import { giveBackToRestored, handOverFromArchived } from '../work/giving/archived-owner.ts';
import { placeTeamTask } from '../work/router/route-work.ts';
import { wakeOrNotify } from '../work/wake-or-notify.ts';
import { afterTaskTurn, retryTask, type TaskTurnEnd } from './after-turn.ts';
import { DueWatch } from './due/due-watch.ts';
import { MorningPass } from './morning-pass.ts';
import { tellOfStuck } from './tell-of-stuck.ts';
import { watchesHere } from './watches-here.ts';

const maxPlacedPerPass = 500;
/** Whoever removed a person or archived an agent hands their work on, and that takes a moment to arrive. */
const lateMs = 10 * secondMs;
/** After a start or a sleep, the other PCs have by then said what they did meanwhile. */
const heardMs = 10 * minuteMs;
/** Since when the app has been on without telling anybody of work that stands still, also over short days. */
const untoldSince = ['tasks', 'stuck-untold-since'] as const;

/** Sees to it that all open work has an owner who moves it, and that people hear of their to-dos when due. */
export class Ownership {
  readonly due: DueWatch;
  readonly #morning: MorningPass;
  readonly #placing = new Map<string, Promise<void>>();
  readonly #leaving = new Set<string>();
  #unsubscribe?: () => void;
  #hourly?: unknown;
  #late?: unknown;

  constructor(
    private readonly services: Services,
    private readonly timers: Timers = unrefTimers,
  ) {
    this.due = new DueWatch(services, timers);
    this.#morning = new MorningPass(services, timers);
  }

  /** Once, before `start`. Gives the number of tasks whose work continues. */
  recover({ interruptedRuns }: { interruptedRuns: readonly string[] }): number {
    const continued = resumeCutWork(this.services, interruptedRuns);
    giveAsksTheirLine(this.services);
    this.pass();
    this.due.checkWaits();
    // Nothing could move while the app was off: agents take up their work first, and the next pass tells of what still stands.
    return continued;
  }

  start(): () => void {
    if (this.#unsubscribe) return this.stop;
    const { bus } = this.services;
    const stops = [
      bus.on('task.upserted', (task) => this.#findOwner(task)),
      // They may have got work here while the other PC knew nothing of it.
      bus.on('agent.upserted', (agent) => cameFromElsewhere(agent) && this.#passLater()),
      // It may have been the one to find owners, with work before it that has none.
      bus.onMany(
        'device.upserted',
        () => this.pass(),
        ({ kind, self, status }) => kind === 'pc' && !self && status !== 'online',
      ),
    ];
    this.#unsubscribe = () => {
      for (const stop of stops) stop();
    };
    this.#armHourly(this.#firstPassMs());
    this.due.start();
    this.#morning.start();
    return this.stop;
  }

  readonly stop = (): void => {
    this.#unsubscribe?.();
    this.#unsubscribe = undefined;
    this.timers.clear(this.#hourly);
    this.timers.clear(this.#late);
    this.due.stop();
    this.#morning.stop();
  };

  afterTurn(end: TaskTurnEnd): void {
    afterTaskTurn(this.services, end);
  }

  /** Ends when the ownerless task has an owner, or nothing had to be done. One placement runs per task. */
  place(taskId: string): Promise<void> {
    const placement = this.#placing.get(taskId) ?? this.#place(taskId).finally(() => this.#placing.delete(taskId));
    this.#placing.set(taskId, placement);
    return placement;
  }

  /** Finds owners for the work that has none. Gives the number of tasks and former owners it took in hand. */
  pass(): number {
    const { services } = this;
    const handle = () => {
      const filter = {
        assigneeKind: 'team',
        status: openStatuses,
        includeSteps: true,
        limit: maxPlacedPerPass,
      } as const;
      const ownerless = services.tasks.repo.list(filter);
      for (const { id } of ownerless) void this.place(id);
      const isOnDuty = services.pcs.keepsCompanyDuties();
      const [archived, gone] = isOnDuty ? [archivedOwners(services.db), goneHolders(services.db)] : [[], []];
      for (const agentId of archived) handOverFromArchived(services, agentId);
      for (const agentId of isOnDuty ? returnedOwners(services.db) : [])
        giveBackToRestored(services, services.agents.require(agentId));
      for (const personId of gone) returnWorkOf(services, { personId });
      return ownerless.length + archived.length + gone.length;
    };
    return guarded(services.log, 'task watcher pass failed', handle) ?? 0;
  }

  /** Gives the number of those told of work that stands still. */
  escalate(): number {
    return guarded(this.services.log, 'stuck escalation pass failed', () => tellOfStuck(this.services)) ?? 0;
  }

  #isAlone(): boolean {
    return this.services.pcs.linked().length === 0;
  }

  /** A PC that is on for less than an hour at a time would else never tell. */
  #firstPassMs(): number {
    if (!this.#isAlone()) return heardMs;
    const { clock, kv } = this.services;
    const now = clock.now();
    const since = kv.get<number>(...untoldSince) ?? now;
    kv.set(...untoldSince, since, now);
    return clamp(since + hourMs - now, heardMs, hourMs);
  }

  #armHourly(firstMs = hourMs): void {
    const { clock } = this.services;
    const dueAt = clock.now() + firstMs;
    this.#hourly = this.timers.set(() => {
      const hasSlept = clock.now() - dueAt >= heardMs && !this.#isAlone();
      this.#armHourly(hasSlept ? heardMs : hourMs);
      this.pass();
      this.due.checkWaits();
      if (hasSlept) return;
      this.services.kv.delete(...untoldSince);
      this.escalate();
    }, firstMs);
  }

  #findOwner(task: Task): void {
    if (isClosedStatus(task.status)) return;
    const agentId = agentOwnerOf(task);
    const isArchived = agentId !== undefined && !isLiveAgentId(this.services, agentId);
    if (task.assigneeKind === 'team') void this.place(task.id);
    else if (isArchived && !cameFromElsewhere(task)) this.#handOverSoon(agentId);
    else if (isArchived || this.services.people.repo.get(task.assigneeId ?? '')?.status === 'revoked')
      this.#passLater();
  }

  #passLater(): void {
    this.#late ??= this.timers.set(() => {
      this.#late = undefined;
      this.pass();
    }, lateMs);
  }

  /** Not at once: the change may come from a handover that is under way. */
  #handOverSoon(agentId: string): void {
    if (this.#leaving.has(agentId)) return;
    this.#leaving.add(agentId);
    queueMicrotask(() => {
      guarded(this.services.log, 'task watcher pass failed', () => handOverFromArchived(this.services, agentId));
      this.#leaving.delete(agentId);
    });
  }

  async #place(taskId: string): Promise<void> {
    const { services } = this;
    const placeHere = async () => {
      // Nobody could say whose work it is, nor do it, before its words are there.
      await services.voiceNotes.heard(taskId);
      const task = services.tasks.repo.get(taskId);
      const isMine = task && watchesHere(services, task) && !services.voiceNotes.isHeardElsewhere(task);
      return isMine ? placeTeamTask(services, taskId) : undefined;
    };
    await guardedAsync(services.log, 'giving an ownerless task an owner failed', placeHere, { taskId });
  }
}

// What a start owes the work that the last process left half done.

/** Gives the number of tasks taken up again. The parts of a split are left to their split. */
function resumeCutWork(services: Services, runIds: readonly string[]): number {
  const runs = runIds.flatMap((id) => services.runs.get(id) ?? []).filter(({ splitId }) => !splitId);
  const continued = new Set<string>();
  for (const run of runs) {
    if (!run.taskId) resumeChat(services, run);
    const task = run.taskId ? services.tasks.repo.get(run.taskId) : undefined;
    if (!task || isClosedStatus(task.status) || isPaused(task) || !agentOwnerOf(task) || !watchesHere(services, task))
      continue;
    retryTask(services, task, 'restart', run);
    continued.add(task.id);
  }
  return continued.size;
}

function resumeChat(services: Services, { id, agentId, conversationId, error }: Run): void {
  if (!conversationId) return;
  const kind = error ? runErrorKind(error) : 'error';
  const wokenBy = wordsOfTurn(services, id);
  const note = retryNote({ cause: kind === 'error' ? 'restart' : kind });
  wakeOrNotify(services, agentId, {
    reason: 'retry',
    conversationId,
    key: wayBackKey('recover', conversationId),
    note,
    wokenBy,
  });
}

function giveAsksTheirLine(services: Services): void {
  guarded(services.log, 'asks without a line were not given one', () => {
    for (const { id, createdBy } of asksWithoutLine(services.db)) {
      if (!services.pcs.agentElsewhere(createdBy)) postAskLine(services, id, createdBy, undefined, { quiet: true });
    }
  });
}
