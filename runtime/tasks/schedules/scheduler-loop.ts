import { backoffTable } from '../../../common/backoff.ts';
import { errorText } from '../../../common/errors.ts';
import type { Schedule } from '../../../common/records/schedule.ts';
import type { Task } from '../../../common/records/task.ts';
import { isOnceSpec, runsLeft } from '../../../common/schedules/schedule-spec.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { hourMs, minuteMs } from '../../../common/time/durations.ts';
import { type Timers, timerDelay } from '../../../common/time/timers.ts';
import { guarded, guardedAsync, type Log } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { DueTimer } from '../due-timer.ts';
import { toldEarly } from '../store/watched-work.ts';
import { ClockWatch, clockJumpMs, otherDayMs } from './clock-watch.ts';
import { DueSchedules } from './due-schedules.ts';
import type { NextDueFile } from './next-due-file.ts';
import { type CatchUpLimits, nextNotRun } from './plan-pass.ts';
import { letComeAgain } from './planned-line.ts';
import { type ScheduleGroup, ScheduleStore } from './schedule-store.ts';
import { publishSchedule } from './shown-schedule.ts';

export interface LoopOptions extends CatchUpLimits {
  /** After a start, sleep or clock jump the person's messages wait this long: another PC may have sent them. */
  settleMs: number;
  timers: Timers;
  nextDue?: Pick<NextDueFile, 'report' | 'settle'>;
}

type TickReason = 'start' | 'timer' | 'power' | 'manual';

/** A job that came due while the app was off leaves the start in peace. */
const overdueRestMs = 5 * minuteMs;
const never = Number.POSITIVE_INFINITY;

/** The runtime's one timer, armed to whatever is due next: a schedule, a wake or a periodic job. */
export class SchedulerLoop {
  protected readonly store: ScheduleStore;
  readonly #due: DueSchedules;
  readonly #timer: DueTimer;
  readonly #announcer: DueWakes;
  readonly #jobs: PeriodicJobs;
  readonly #clockWatch: ClockWatch;
  #subscriptions: (() => void)[] = [];
  #running = false;
  #firing = false;
  #expectedAt?: number;
  /** Wakes due up to here have been announced. */
  #wakeScanAt = 0;
  #settleUntil = 0;
  /** A planned time that could not be taken is still due; it must not spin the timer. */
  #stuck = false;
  #dueAt = never;

  constructor(
    protected readonly services: Services,
    private readonly options: LoopOptions,
  ) {
    const { db, clock, log } = services;
    this.store = new ScheduleStore(db);
    this.#due = new DueSchedules(services, this.store, options);
    this.#announcer = new DueWakes(log);
    this.#clockWatch = new ClockWatch(services);
    this.#jobs = new PeriodicJobs(clock, log, () => this.arm());
    this.#timer = new DueTimer(
      options.timers,
      () => clock.now(),
      () => this.tick('timer'),
    );
  }

  start(): void {
    if (this.#running) return;
    const { clock, wakes, host } = this.services;
    this.#running = true;
    this.#wakeScanAt = clock.now();
    this.#beginSettling();
    this.#subscriptions = [
      wakes.onChange(({ agentId, dueAt = never, unchanged }) => {
        if (dueAt <= clock.now()) this.#announcer.announce([agentId]);
        if (!unchanged) this.arm();
      }),
      host.onPower((event) => {
        if (event === 'resume') this.#beginSettling();
        if (event === 'resume' || event === 'unlock') this.tick('power');
      }),
    ];
    const look = this.#clockWatch.look(this.#wakeScanAt);
    if (look && 'is' in look) this.#goOnBehind(look);
    else this.#planAnew(this.#wakeScanAt, 0);
    this.#announcer.announce(wakes.dueAgents(this.#wakeScanAt));
    this.tick('start');
  }

  async stop(): Promise<void> {
    if (this.#running) {
      this.#leaveNextDue();
      this.#clockWatch.write();
    }
    this.#running = false;
    this.#timer.stop();
    for (const unsubscribe of this.#subscriptions.splice(0)) unsubscribe();
    await this.options.nextDue?.settle();
  }

  onDueWakes(listener: DueListener): () => void {
    return this.#announcer.listen(listener);
  }

  /**
   * Adds a job that runs `everyMs` after the end of each run. `lastAt` is when it ran before this start, which its owner keeps: on
   * a PC that is off at night, a daily job would else never run.
   */
  every(everyMs: number, lastAt: number, run: () => unknown): () => void {
    const now = this.services.clock.now();
    const firstAt = Math.min(Math.max(lastAt + everyMs, now + overdueRestMs), now + everyMs);
    return this.#jobs.add({ at: firstAt, everyMs, run });
  }

  /** For whoever has changed schedules past the scheduler, and after sleep. */
  arm(): void {
    // The pass arms once, at its end.
    if (this.#firing) return;
    this.#timer.stop();
    this.#expectedAt = undefined;
    if (!this.#running) return;

    const { clock, wakes } = this.services;
    const now = clock.now();
    this.#clockWatch.note(now);
    this.#wakeScanAt = Math.min(this.#wakeScanAt, now);
    this.#dueAt = Math.min(this.#nextScheduleAt(now), wakes.nextDueAfter(this.#wakeScanAt) ?? never);
    this.#report(this.#dueAt);

    const target = Math.min(this.#dueAt, this.#jobs.nextAt());
    if (target === never) return;
    this.#expectedAt = now + timerDelay(target, now);
    this.#timer.arm(target);
  }

  #report(dueAt: number): void {
    const report = () => this.options.nextDue?.report(dueAt === never ? undefined : dueAt);
    guarded(this.services.log, 'next-due report failed', report);
  }

  /** While the runtime is away, nobody else rings people's to-dos either. */
  #leaveNextDue(): void {
    const { log, ownership } = this.services;
    if (!this.options.nextDue) return;
    const ring = guarded(log, 'next ring not found', () => ownership.due.nextRing());
    this.#report(Math.min(this.#dueAt, ring?.at ?? never));
  }

  tick(reason: TickReason): void {
    const { clock, log, wakes } = this.services;
    const now = clock.now();
    const driftMs = now - (this.#expectedAt ?? now);
    if (reason === 'timer' && Math.abs(driftMs) > clockJumpMs) {
      log.info('scheduler: clock jump detected', { driftMs });
      this.#beginSettling();
    }
    const look = this.#clockWatch.look(now);
    if (look && 'was' in look) this.#planAnew(look.since, look.byMs);
    else if (look) this.#goOnBehind(look);
    this.#fireDue(now);
    this.#announcer.announce(wakes.dueBetween(this.#wakeScanAt, now));
    this.#wakeScanAt = now;
    this.#jobs.runDue(now);
    this.arm();
  }

  /** The clock went back by so much, or perhaps did before the start. */
  #planAnew(after: number, backMs: number): void {
    const { accounts, log, wakes } = this.services;
    guarded(log, 'schedules not planned anew', () => planAnew(this.services, this.store, after, backMs));
    guarded(log, 'wakes not planned anew', () => wakes.clockSetBack(backMs));
    if (backMs === 0) return;
    guarded(log, 'rests of accounts not planned anew', () => accounts.clockSetBack(backMs));
    this.#jobs.planAnew();
  }

  /** Until the clock is right again, what is planned waits, and only what people wait for goes by what it shows. */
  #goOnBehind({ byMs }: { byMs?: number }): void {
    if (byMs === undefined) return;
    const { accounts, clock, log, wakes } = this.services;
    log.info('scheduler: the clock went back by days', { byMs });
    const soon = clock.now() + byMs + hourMs;
    guarded(log, 'wakes not planned anew', () => wakes.clockSetBack(byMs, soon));
    guarded(log, 'rests of accounts not planned anew', () => accounts.clockSetBack(byMs));
    this.#jobs.planAnew();
  }

  #fireDue(now: number): void {
    this.#firing = true;
    try {
      this.#stuck = !this.#due.fireDue(now, this.#groupToFire(now));
    } finally {
      this.#firing = false;
    }
  }

  #groupToFire(now: number): ScheduleGroup {
    if (this.#clockWatch.doubtedUntil(now) !== undefined) return 'none';
    return this.#isSettling(now) ? this.#meanwhile() : 'all';
  }

  #nextScheduleAt(now: number): number {
    const doubtedUntil = this.#clockWatch.doubtedUntil(now);
    if (doubtedUntil !== undefined) return Math.max(this.store.nextAt() ?? never, doubtedUntil);
    const next = this.#isSettling(now)
      ? Math.min(
          this.store.nextAt(this.#meanwhile()) ?? never,
          Math.max(this.store.nextAt() ?? never, this.#settleUntil),
        )
      : (this.store.nextAt() ?? never);
    return this.#stuck ? Math.max(next, now + backoffTable.send.first) : next;
  }

  /** Data that was set back may not know what has fired since, and linked PCs tell it. */
  #meanwhile(): 'none' | 'others' {
    const { pcs, sync } = this.services;
    return sync.records?.stamps.areIncomplete && pcs.linked().length > 0 ? 'none' : 'others';
  }

  #beginSettling(): void {
    this.#settleUntil = this.services.clock.now() + this.options.settleMs;
  }

  #isSettling(now: number): boolean {
    // A clock set back by a day must not bring back a day of settling.
    this.#settleUntil = Math.min(this.#settleUntil, now + this.options.settleMs);
    return now < this.#settleUntil;
  }
}

type DueListener = (agentIds: string[]) => void;

/** Tells which agents have wakes due. All announcements of one turn of the event loop become one call. */
class DueWakes {
  readonly #listeners = new Set<DueListener>();
  readonly #waiting = new Set<string>();

  constructor(private readonly log: Log) {}

  listen(listener: DueListener): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  announce(agentIds: readonly string[]): void {
    if (this.#waiting.size === 0 && agentIds.length > 0) queueMicrotask(() => this.#tell());
    for (const agentId of agentIds) this.#waiting.add(agentId);
  }

  #tell(): void {
    const agentIds = [...this.#waiting];
    this.#waiting.clear();
    for (const listener of this.#listeners) {
      try {
        listener(agentIds);
      } catch (error) {
        this.log.error('onDueWakes listener failed', { error: errorText(error) });
      }
    }
  }
}

interface Job {
  /** When the job is due; infinite while it runs, so that two runs never overlap. */
  at: number;
  everyMs: number;
  run(): unknown;
}

/** The runtime's own recurring work. An interval counts from the end of a run. */
class PeriodicJobs {
  readonly #jobs = new Set<Job>();

  constructor(
    private readonly clock: Clock,
    private readonly log: Log,
    private readonly onChange: () => void,
  ) {}

  add(job: Job): () => void {
    this.#jobs.add(job);
    this.onChange();
    return () => {
      this.#jobs.delete(job);
      this.onChange();
    };
  }

  /** Infinite when none waits. */
  nextAt(): number {
    return Math.min(...Array.from(this.#jobs, ({ at }) => at));
  }

  runDue(now: number): void {
    for (const job of this.#jobs) if (job.at <= now) void this.#run(job);
  }

  /** After the clock was ahead, by which the jobs had planned their next runs. */
  planAnew(): void {
    const now = this.clock.now();
    for (const job of this.#jobs) if (job.at < Number.POSITIVE_INFINITY) job.at = Math.min(job.at, now + job.everyMs);
  }

  async #run(job: Job): Promise<void> {
    job.at = Number.POSITIVE_INFINITY;
    await guardedAsync(this.log, 'scheduler: job failed', () => Promise.resolve().then(job.run));
    job.at = this.clock.now() + job.everyMs;
    this.onChange();
  }
}

/**
 * For a clock that was ahead and is right again: what repeats would stay silent until the time that it had shown, and what
 * comes once would not come at its time. What has run is not run again, unless that was on another day. `after` may lie a
 * moment back, as nobody tells when the clock was set; `backMs` says by how much it was, or 0 when nobody saw it.
 */
function planAnew(services: Services, store: ScheduleStore, after: number, backMs: number): void {
  const now = services.clock.now();
  const wasWrong = now + (backMs > otherDayMs ? 0 : otherDayMs);
  for (const { id, plannedAt } of store.uncountEarly(now + hourMs, wasWrong)) {
    const schedule = store.get(id);
    if (schedule) letComeAgain(services, schedule, plannedAt);
  }
  for (const id of toldEarly(services.db, now + hourMs)) {
    guarded(services.log, 'early notice of a task not forgotten', () => tellAgain(services, id), { taskId: id });
  }
  const plan = (schedule: Schedule) => {
    const { id, spec, createdAt, nextAt: old = Number.POSITIVE_INFINITY } = schedule;
    const nextAt = nextNotRun(spec, createdAt > now ? after : Math.max(after, createdAt), store.hasRun(id));
    if (nextAt === undefined || nextAt >= old) return;
    const planned = { ...schedule, nextAt, active: true };
    store.save(planned);
    publishSchedule(services, store, planned);
  };
  for (const schedule of store.setAhead(after, { planned: backMs > 0 }).filter(goesOn)) {
    if (!services.pcs.ownerRunsHere(schedule.ownerId)) continue;
    guarded(services.log, 'schedule not planned anew', () => plan(schedule), { scheduleId: schedule.id });
  }
}

/** One that has ended may have done so only by the wrong clock. What was to be said once was said. */
function goesOn({ kind, spec, runs, pausedBy }: Schedule): boolean {
  return (kind === 'reminder' || !isOnceSpec(spec)) && !pausedBy && runsLeft(spec, runs) > 0;
}

function tellAgain({ tasks }: Services, taskId: string): void {
  const edit = ({ ledger, waitingOn }: Task) => {
    delete ledger.ringedAt;
    delete waitingOn?.followedUp;
  };
  tasks.emit(tasks.mutate(taskId, edit));
}
