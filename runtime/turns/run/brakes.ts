import { toJson } from '../../../common/columns.ts';
import { OstrelError } from '../../../common/errors.ts';
import { asObject, asText } from '../../../common/json.ts';
import { assertPaidUseAllowed, paidUseReason, paidUseRefusal } from '../../../common/models/accounts/paid-use.ts';
import type { RunItem } from '../../../common/records/run.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import { guarded } from '../../../machine/log/log.ts';
import { tellsSpent } from '../../engines/contract/engine.ts';
import { engineErrors } from '../../engines/contract/engine-errors.ts';
import type { EngineEvent, ToolEnd, ToolStart } from '../../engines/contract/engine-event.ts';
import { keyEnded, watchKey } from '../../models/accounts/keys/watch-key.ts';
import { broughtChange, broughtNews } from '../../org/delivery/brakes/turn-news.ts';
import { readingTool } from '../../org/delivery/brakes/what-is-new.ts';
import type { Services } from '../../services.ts';
import type { Attempt } from './run-attempt.ts';
import type { Turn } from './turn.ts';

// Whatever ends an attempt by itself, and then says whether its work goes on: each brake stands here.

export const longestCallMs = 65 * minuteMs;
/** Engines give their processes 10 s to stop; a shutdown cannot wait that long. */
const releaseMs = 15 * secondMs;
const releaseAtShutdownMs = 3 * secondMs;

/**
 * An agent waits by a command that takes its time and then says no: `sleep 2; test -f app.zip`. It may do so 20 times in a row,
 * or 120 times with long waits; all else that fails, 5 times.
 */
const costs = [
  { fromMs: 30 * secondMs, cost: 1 },
  { fromMs: secondMs, cost: 6 },
];
const quickCost = 24;
const maxCost = 120;

/** In a row, for the same work. Then a person says whether it goes on. */
const maxTurns = 10;
/** A turn that used up its steps and changed nothing has read at least so much. */
const manyReads = 20;
/** So often it may use up its steps for nothing, and be sent back to that by no check-in. */
const maxVainTurns = 3;
/** So many tries may be cut off by a provider after they got on: or work without end would go on for ever. */
const maxCutTries = 20;
const vainText = `${maxVainTurns} times in a row this took many steps, and nothing came of it. Say what to do otherwise, or have it tried again.`;
const outOfSteps = 'out-of-steps';

/**
 * What the attempt has cost so far, in dollars, without earlier ones and without parts of split work. Some engines don't say it
 * before the end: no brake on it can hold them.
 */
type CostSoFar = number | 'told at the end';

/**
 * Hears all that the engine reports, and gives the reason to end the attempt, once there is one. Its work gets three tries, or with
 * `noUse` no other; with `outOfSteps` it goes on while it gets on.
 */
type Brake = (event: EngineEvent, cost: CostSoFar) => OstrelError | undefined;

/** Ends an attempt, and lets go of an engine that then doesn't stop, or it would hold its lane for ever. */
export class Brakes {
  /** Aborted by the turn's stop, by a brake, and at the attempt's end. */
  readonly signal: AbortSignal;
  /** Resolves when the engine has had its time to stop. */
  readonly released: Promise<void>;
  /** So long the engine was quiet, for which it was cut. */
  quietMs?: number;
  readonly #cut = new AbortController();
  readonly #brakes: readonly Brake[];
  readonly #endKeyWatch: () => void;
  readonly #stallMs: number;
  #cost: CostSoFar;
  #timer?: NodeJS.Timeout;
  #allowedMs?: number;
  #ended = false;

  constructor(
    private readonly services: Services,
    private readonly turn: Turn,
  ) {
    this.signal = this.#cut.signal;
    this.#stallMs = stallMsOf(services);
    this.released = new Promise((resolve) => {
      const release = () => this.#after(turn.cut === 'shutdown' ? releaseAtShutdownMs : releaseMs, resolve);
      this.signal.addEventListener('abort', release);
    });
    turn.signal.addEventListener('abort', () => this.#cut.abort(turn.signal.reason));
    turn.calls.onChange = () => this.#stillAlive();
    this.#stillAlive();
    this.#cost = tellsSpent[turn.route.engine] === 'meanwhile' ? 0 : 'told at the end';
    this.#brakes = [equalFailures(services.clock), (event) => this.#paidUse(event)];
    // Nobody may go on with a key that was taken out of use.
    this.#endKeyWatch = watchKey(services, turn.route.accountId, (how) => this.#cut.abort(keyEnded(how)));
  }

  /** Asked before every request to the model: the account may have been switched off, or paid use forbidden, meanwhile. */
  beforeRequest(): void {
    const { accounts, settings, clock } = this.services;
    const { accountId, model } = this.turn.route;
    const account = accounts.get(accountId);
    if (!account?.enabled) {
      throw new OstrelError('unavailable', 'The account of this turn was switched off.', {
        details: { switchedOff: true },
      });
    }
    assertPaidUseAllowed(settings, account, 'turn', { now: clock.now(), model });
  }

  /** `cost`: with what the event says was spent. */
  onEvent(event: EngineEvent, cost?: number): void {
    this.#stillAlive();
    if (cost !== undefined && this.#cost !== 'told at the end') this.#cost = cost;
    for (const brake of this.#brakes) {
      const refusal = brake(event, this.#cost);
      if (refusal) this.#cut.abort(refusal);
    }
  }

  end(): void {
    this.#ended = true;
    clearTimeout(this.#timer);
    this.#endKeyWatch();
    this.#cut.abort(new OstrelError('cancelled', 'The run ended.'));
  }

  /** Keeps a reading of the account's limits, which may show that the next step would be paid. */
  #paidUse(event: EngineEvent): OstrelError | undefined {
    if (event.type !== 'limits') return undefined;
    const { accounts, settings, clock, log } = this.services;
    const { accountId, model } = this.turn.route;
    guarded(log, 'limits update failed', () => accounts.updateLimits(accountId, event.limits));
    const account = accounts.get(accountId);
    const use = { now: clock.now(), model };
    const cause = paidUseReason(settings, account, event.limits, use);
    return cause === 'extra_usage' ? paidUseRefusal(account, cause, 'turn', use) : undefined;
  }

  #stillAlive(): void {
    if (this.signal.aborted) return;
    const quietMs = this.turn.calls.any ? longestCallMs : this.#stallMs;
    // A stream touches many times a second.
    if (quietMs === this.#allowedMs) {
      this.#timer?.refresh();
      return;
    }
    this.#allowedMs = quietMs;
    this.#after(quietMs, () => {
      this.quietMs = quietMs;
      const message = `The model was quiet for ${Math.ceil(quietMs / minuteMs)} min, so the attempt was cut.`;
      this.#cut.abort(new OstrelError('timeout', message, { details: { quietMs } }));
    });
  }

  #after(ms: number, step: () => void): void {
    clearTimeout(this.#timer);
    if (!this.#ended) this.#timer = setTimeout(step, ms).unref();
  }
}

/** How long a model may be quiet. A local one can read a long prompt for minutes without a sign of life. */
function stallMsOf({ outside }: Services): number {
  return Number(outside.env.OSTREL_STALL_MS) || 10 * minuteMs;
}

/** A model may make one failing call until its steps run out, and do so again in each further try. */
export function equalFailures(clock: Clock): Brake {
  const open = new Map<string, { name: string; key: string; since: number }>();
  let last = '';
  let inARow = 0;
  let cost = 0;

  const started = ({ callId, name, args }: ToolStart) =>
    void open.set(callId, { name, key: `${name} ${toJson(args)}`, since: clock.now() });

  function ended({ callId, ok, exitCode }: ToolEnd): OstrelError | undefined {
    const { name, key, since } = open.get(callId) ?? { name: 'a tool', key: callId, since: Infinity };
    open.delete(callId);
    if (ok || key !== last) inARow = cost = 0;
    last = key;
    if (ok) return undefined;
    const tookMs = exitCode === undefined ? 0 : clock.now() - since;
    const waited = costs.find(({ fromMs }) => tookMs >= fromMs);
    inARow++;
    cost += waited?.cost ?? quickCost;
    if (cost < maxCost) return undefined;
    const message = `It tried the same thing ${inARow} times in a row (${name}), and it failed each time. Say what to do otherwise, or have it tried again.`;
    // What was waited for may have come by the next try.
    return new OstrelError('internal', message, { details: waited ? { outOfSteps: true } : { noUse: true } });
  }

  return (event) => {
    if (event.type === 'tool_start') started(event);
    return event.type === 'tool_end' ? ended(event) : undefined;
  };
}

/** Work that got on until its turn had no steps left goes on in another one. */
export function goOnAfterSteps(services: Services, turn: Turn, result: Attempt): Attempt {
  const { runId, unfinishedBefore, work } = turn;
  // A part has only its one turn.
  if (!result.error?.details?.outOfSteps || turn.signal.aborted || work.split) return result;
  if (!broughtChange(services, runId) && readAnew(services, turn) < manyReads) {
    const isLast = unfinishedBefore.filter(({ status }) => status === 'failed').length >= maxVainTurns - 1;
    return isLast ? { ...result, error: { ...engineErrors.failed(vainText), details: { noUse: true } } } : result;
  }
  const others = unfinishedBefore.findIndex(({ id }) => services.runs.notes([id], outOfSteps).length === 0);
  if ((others < 0 ? unfinishedBefore.length : others) >= maxTurns) {
    const message = `This has taken ${maxTurns + 1} turns in a row, each with as many steps as a turn may have, and it still gets on. Should it go on? “Retry” lets it.`;
    return { ...result, error: { ...engineErrors.failed(message), details: { noUse: true } } };
  }
  turn.note({ outOfSteps: true }, outOfSteps);
  turn.handOver = 'My last turn had as many steps as one may have. I go on where I stopped.';
  turn.cutOff('steps');
  return { ...result, stop: 'interrupted' };
}

/** Whether a try that its provider cut off was worth it. After many such tries, a further one has to end. */
export function gotOnBeforeFailure(services: Services, turn: Turn): boolean {
  const paid = turn.unfinishedBefore.filter(({ id }) => services.runs.items(id, { kinds: ['tool_call'] }).length > 0);
  return paid.length < maxCutTries && (broughtNews(services, turn.runId) || readAnew(services, turn) > 0);
}

/** How much the turn has read that no earlier try of the same work had. */
function readAnew({ runs, tools }: Services, { runId, unfinishedBefore }: Turn): number {
  const isReading = ({ name = '', data }: RunItem) =>
    data.own ? readingTool.test(name) : (asText(data.category) || tools.get(name)?.category) === 'read';
  const readBy = (id: string) => {
    const items = runs.items(id, { kinds: ['tool_call', 'tool_result'] });
    const failed = new Set(items.flatMap(({ kind, data }) => (kind === 'tool_result' && !data.ok ? data.callId : [])));
    const calls = items.filter((item) => item.kind === 'tool_call' && !failed.has(item.data.callId) && isReading(item));
    return calls.map(({ name, data }) => `${name} ${toJson(asObject(data.args))}`);
  };
  const before = new Set(unfinishedBefore.flatMap(({ id }) => readBy(id)));
  return new Set(readBy(runId).filter((call) => !before.has(call))).size;
}
