import { backoffDelay, backoffTable } from '../../../../common/backoff.ts';
import { clamp } from '../../../../common/clamp.ts';
import { dropUndefined } from '../../../../common/columns.ts';
import { errorText } from '../../../../common/errors.ts';
import { shortAccountNames } from '../../../../common/models/accounts/account-labels.ts';
import { engineAccounts } from '../../../../common/models/accounts/account-order.ts';
import { weeklyWindow } from '../../../../common/models/accounts/usage-windows.ts';
import { isCliProvider } from '../../../../common/models/coding-agents.ts';
import { engineKindOf, isPlanProvider } from '../../../../common/models/providers.ts';
import type { Account, UsageLimits, UsageSummary } from '../../../../common/records/account.ts';
import { type Run, stageOfRun } from '../../../../common/records/run.ts';
import { minuteMs, secondMs } from '../../../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../../../common/time/timers.ts';
import { guarded } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import type { AccountsService } from '../accounts-service.ts';

const maxFailures = 5;
const staleAfterMs = 2 * minuteMs;
const afterglowMs = 2 * minuteMs;
const idleIntervalMs = 30 * minuteMs;
const behindIntervalMs = 5 * minuteMs;
const unreachableIntervalMs = 15 * secondMs;

/** Keeps the records fresh with few checks: rarely while nobody works, often for the accounts in use. */
export class AccountChecker {
  readonly #queue = new CheckQueue(
    (request) => this.#run(request),
    () => this.#guarded(() => this.#arm()),
  );
  readonly #work = new WorkInFlight();
  readonly #attempts = new Map<string, { at: number; failures: number }>();
  #stops: (() => void)[] | undefined;
  #stopped = false;
  #published = '[]';
  #timer: unknown;

  constructor(
    private readonly accounts: Pick<AccountsService, 'list' | 'get' | 'check'>,
    private readonly services: Pick<Services, 'bus' | 'clock' | 'log'>,
    private readonly timers: Timers = unrefTimers,
  ) {}

  start(): void {
    if (this.#stops || this.#stopped) return;
    const { bus } = this.services;
    this.#stops = [
      bus.on('run.upserted', (run) => this.#onRun(run)),
      bus.on('account.upserted', () => this.#onChange()),
      bus.on('account.removed', ({ id }) => {
        this.#attempts.delete(id);
        this.#onChange();
      }),
    ];
    this.#published = comparable(this.#summaries());
    // Nobody has looked at an account that was read from the settings before there were engines.
    const isNew = ({ enabled, state }: Account) => enabled && state === 'unknown';
    for (const account of this.accounts.list()) if (isWatched(account) || isNew(account)) this.checkOnce(account.id);
    this.#arm();
  }

  stop(): void {
    this.#stopped = true;
    for (const stop of this.#stops?.splice(0) ?? []) stop();
    this.timers.clear(this.#timer);
    this.#queue.stop();
  }

  checkOnce(id: string): void {
    void this.#queue.add({ id, background: true, details: false });
  }

  /** A check of its own, even when one of this account is running. */
  checkAgain(id: string): void {
    void this.#queue.add({ id, background: true, details: false }, true);
  }

  /** `anew`: a check that is already running cannot have seen the change. */
  checkNow(id: string, anew = false): Promise<void> {
    return this.#queue.add({ id, background: false, details: true }, anew);
  }

  /** Checks what is due; with `force`, what would be due if agents were working. */
  activity(force = false): void {
    if (this.#stopped) return;
    const all = this.accounts.list();
    for (const account of all)
      if (this.#isDue(account, all, force ? { working: true } : {})) this.checkOnce(account.id);
    if (!this.#queue.draining) this.publish();
    this.#arm();
  }

  resume(): void {
    this.activity(true);
  }

  async refreshAll(): Promise<void> {
    const all = this.accounts.list();
    for (const account of all) {
      if (this.#isDue(account, all, { working: true, inFront: true }) || hasUnlistedResets(account)) {
        void this.#queue.add({ id: account.id, background: true, details: true });
      }
    }
    await this.#queue.drained();
  }

  publish(): UsageSummary[] {
    const summaries = this.#summaries();
    const text = comparable(summaries);
    if (text !== this.#published) {
      this.#published = text;
      this.services.bus.emit('usage.updated', summaries);
    }
    return summaries;
  }

  #summaries(): UsageSummary[] {
    const now = this.services.clock.now();
    return usageSummaries(this.accounts.list(), now, this.#work.workedMs(now));
  }

  #onChange(): void {
    this.publish();
    this.#arm();
  }

  #onRun(run: Run): void {
    this.#work.note(run, this.services.clock.now());
    const used = stageOfRun(run) === 'over' && run.accountId ? this.accounts.get(run.accountId) : undefined;
    if (used && this.#isDue(used, this.accounts.list(), { working: true })) this.checkOnce(used.id);
    this.activity();
  }

  #isDue(account: Account, all: Account[], pace: Partial<Pace>): boolean {
    return isWatched(account) && this.#dueAt(account, all, pace) <= this.services.clock.now();
  }

  #dueAt(account: Account, all: Account[], pace?: Partial<Pace>): number {
    const now = this.services.clock.now();
    const { at = 0, failures = 0 } = this.#attempts.get(account.id) ?? {};
    const inFront = this.#work.uses(account.id) || isFirstCandidate(account, all, now);
    const intervalMs = checkIntervalMs(account, { working: this.#work.working(now), inFront, failures, ...pace });
    // A time ahead of the clock, which was set back, must not put the check off.
    const lastCheck = Math.max(...[account.checkedAt ?? 0, at].map((time) => (time > now ? 0 : time)));
    return Math.max(lastCheck + intervalMs, restsUntil(account));
  }

  #arm(): void {
    if (!this.#stops || this.#stopped || this.#queue.draining) return;
    this.timers.clear(this.#timer);
    const now = this.services.clock.now();
    const all = this.accounts.list();
    const times = all.filter(isWatched).map((account) => this.#dueAt(account, all));
    if (times.length === 0) return;
    const next = Math.min(...times, this.#work.endsAt(now) ?? Infinity);
    this.#timer = this.timers.set(() => this.#guarded(() => this.activity()), clamp(next - now, 1, idleIntervalMs));
  }

  async #run({ id, background, details }: CheckRequest): Promise<void> {
    const { clock, log } = this.services;
    const began = clock.now();
    const { failures = 0 } = this.#attempts.get(id) ?? {};
    let good = false;
    try {
      if (!this.accounts.get(id)?.enabled) return;
      good = isGoodCheck(await this.accounts.check(id, background, details), began);
    } catch (error) {
      log.debug('account check failed', { account: id, error: errorText(error) });
    }
    this.#attempts.set(id, { at: clock.now(), failures: good ? 0 : Math.min(maxFailures, failures + 1) });
    if (!this.#stopped) this.#guarded(() => this.publish());
  }

  #guarded(step: () => unknown): void {
    guarded(this.services.log, 'usage summaries failed', step);
  }
}

/** A plan's check is good only when it brought a reading. */
function isGoodCheck(account: Account | undefined, began: number): boolean {
  if (!account || account.state === 'needs_login') return true;
  if (account.state === 'error') return false;
  return isPlanProvider(account.provider) ? (account.limits?.readAt ?? -Infinity) >= began : account.state === 'ok';
}

function hasUnlistedResets(account: Account): boolean {
  const resets = account.limits?.resets;
  return account.provider === 'codex' && isWatched(account) && !!resets?.available && !resets.credits;
}

/** A new reading time alone is no news. */
function comparable(summaries: UsageSummary[]): string {
  return JSON.stringify(summaries, (key, value) => (key === 'readAt' ? undefined : value));
}

interface CheckRequest {
  id: string;
  /** Nobody waits for the answer. */
  background: boolean;
  /** The engine is asked for the full reading, such as banked resets. */
  details: boolean;
}

interface Waiting extends CheckRequest {
  done: (() => void)[];
}

/** Runs one check at a time, in order. Requests for the same account become one. */
class CheckQueue {
  readonly #waiting: Waiting[] = [];
  #running: Waiting | undefined;
  #drained: Promise<void> | undefined;
  #stopped = false;

  /** Neither callback may fail. */
  constructor(
    private readonly run: (request: CheckRequest) => Promise<void>,
    private readonly onDrained: () => void,
  ) {}

  get draining(): boolean {
    return this.#drained !== undefined;
  }

  /** Resolves when the check has run. `anew` is for a change that a running check cannot have seen. */
  add(request: CheckRequest, anew = false): Promise<void> {
    if (this.#stopped) return Promise.resolve();
    return new Promise((resolve) => {
      const taker = this.#waiting.find(({ id }) => id === request.id) ?? (anew ? undefined : this.#answering(request));
      if (taker) {
        taker.background &&= request.background;
        taker.details ||= request.details;
        taker.done.push(resolve);
      } else this.#waiting.push({ ...request, done: [resolve] });
      this.#drained ??= Promise.resolve().then(() => this.#drain());
    });
  }

  async drained(): Promise<void> {
    await this.#drained;
  }

  /** Nobody is left waiting. */
  stop(): void {
    this.#stopped = true;
    for (const { done } of this.#waiting.splice(0)) for (const resolve of done) resolve();
  }

  #answering({ id, background, details }: CheckRequest): Waiting | undefined {
    const running = this.#running;
    return running?.id === id && (background || !running.background) && (running.details || !details)
      ? running
      : undefined;
  }

  async #drain(): Promise<void> {
    for (let request = this.#waiting.shift(); request; request = this.#waiting.shift()) {
      this.#running = request;
      await this.run(request);
      this.#running = undefined;
      for (const resolve of request.done) resolve();
    }
    this.#drained = undefined;
    this.onDrained();
  }
}

/** `workedMs` is how long agents have been working: readings are expected fresher once the faster checks have run. */
function usageSummaries(accounts: readonly Account[], now: number, workedMs: number): UsageSummary[] {
  const plans = accounts.filter((a) => a.enabled && isPlanProvider(a.provider) && a.state !== 'needs_login');
  const names = shortAccountNames(plans);
  return plans.map((account) => {
    const { id, provider, label, limits } = account;
    const active = isFirstCandidate(account, accounts, now);
    const intervalMs = workedMs <= staleAfterMs ? idleIntervalMs : active ? 0 : behindIntervalMs;
    const weekly = weeklyWindow(limits, now);
    return dropUndefined({
      accountId: id,
      provider,
      label,
      name: names.get(id),
      active,
      weeklyRemainingPercent: weekly && Math.max(0, 100 - weekly.usedPercent),
      weeklyResetsAt: weekly?.resetsAt,
      limits: limits && { ...limits, stale: isStale(limits, now, intervalMs + staleAfterMs) },
    });
  });
}

function isStale({ readAt, windows }: UsageLimits, now: number, allowedMs: number): boolean {
  return now - readAt > allowedMs || windows.some(({ resetsAt }) => resetsAt !== undefined && resetsAt <= now);
}

/** Whether agents work, and on which accounts. They count as working for a while after the last turn. */
class WorkInFlight {
  readonly #accountOfRun = new Map<string, string | undefined>();
  #lastEnd = -Infinity;
  #since = 0;

  note(run: Pick<Run, 'id' | 'status' | 'accountId'>, now: number): void {
    const stage = stageOfRun(run);
    if (stage === 'goes on') {
      if (!this.working(now)) this.#since = now;
      this.#accountOfRun.set(run.id, run.accountId);
    } else if (this.#accountOfRun.delete(run.id) || stage === 'over') this.#lastEnd = now;
  }

  working(now: number): boolean {
    return this.#accountOfRun.size > 0 || now < this.#lastEnd + afterglowMs;
  }

  workedMs(now: number): number {
    return this.working(now) ? now - this.#since : 0;
  }

  uses(accountId: string): boolean {
    return [...this.#accountOfRun.values()].includes(accountId);
  }

  /** When the working time runs out unless another turn starts. */
  endsAt(now: number): number | undefined {
    return this.#accountOfRun.size === 0 && this.working(now) ? this.#lastEnd + afterglowMs : undefined;
  }
}

interface Pace {
  working: boolean;
  /** A turn uses the account, or the next one would. */
  inFront: boolean;
  /** Failed checks in a row. */
  failures: number;
}

/** The accounts that are checked without being asked: plans for their usage, and servers until they answer again. */
function isWatched(account: Account): boolean {
  const { enabled, provider, state } = account;
  return enabled && state !== 'needs_login' && (isPlanProvider(provider) || state === 'unreachable' || isDown(account));
}

function checkIntervalMs(account: Account, { working, inFront, failures }: Pace): number {
  if (account.state === 'unreachable') return unreachableIntervalMs;
  if (isDown(account)) return backoffDelay(working ? 1 : failures + 1, backoffTable.work);
  if (!working) return idleIntervalMs;
  const frontMs = account.provider === 'codex' ? 15 * secondMs : minuteMs;
  return (inFront ? frontMs : behindIntervalMs) + (failures > 0 ? backoffDelay(failures, backoffTable.link) : 0);
}

/** A cooling endpoint is left alone until its rest is over. */
function restsUntil(account: Account): number {
  return (isDown(account) && account.coolingUntil) || 0;
}

function isFirstCandidate(account: Account, accounts: readonly Account[], now: number): boolean {
  const engine = engineKindOf(account.provider);
  return !!engine && engineAccounts(accounts, engine, now)[0]?.id === account.id;
}

/** An endpoint brings no usage readings, so only a check can end its error or its cooling. */
function isDown({ state, provider }: Account): boolean {
  return (state === 'error' || state === 'cooling') && !isCliProvider(provider);
}
