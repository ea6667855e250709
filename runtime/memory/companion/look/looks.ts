import { dropUndefined } from '../../../../common/columns.ts';
import { raceAbort } from '../../../../common/race-abort.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import { cutText, oneLine } from '../../../../common/text/cut-text.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { waitAtMost } from '../../../../common/time/wait-at-most.ts';
import type { Log, LogFields } from '../../../../machine/log/log.ts';
import { useFields } from '../../../models/helper-calls/line-meter.ts';
import type { StructuredRunner } from '../../../models/helper-calls/structured-runner.ts';
import { setNextRoute, takeNextRoute, wishesFor } from '../../../models/next-model.ts';
import { isFastEnough } from '../../../models/routing/helper/fast-helper-choice.ts';
import { ownPolicy } from '../../../models/routing/policy/effective-policy.ts';
import type { Services } from '../../../services.ts';
import { subconsciousId } from '../author.ts';
import { deferHints, type SubconsciousHint } from '../hints.ts';
import type { LookResult, ProposedEffort } from '../mind/look-request.ts';
import type { SubconsciousMind } from '../mind/subconscious-mind.ts';
import { logQuietly } from '../quietly.ts';
import { type ColleaguesTurn, noteColleaguesWords } from './colleagues-words.ts';
import { type BeforeTurnInput, wakeText } from './wake-text.ts';

const maxWaitMs = 12 * secondMs;
const maxSamples = 20;

/** Starts the look before a turn, and waits for it or lets it run beside the turn. */
export class Looks {
  readonly speed: LookSpeed;
  /** The looks that still run, each until what it found is stored. */
  readonly #routing = new Set<Promise<unknown>>();

  constructor(
    private readonly services: Services,
    private readonly minds: SubconsciousMind,
  ) {
    this.speed = new LookSpeed(services);
  }

  /** The pointers for the coming turn. Those of a late look reach the following turn, and its effort is dropped. */
  async lookFirst(input: BeforeTurnInput): Promise<SubconsciousHint[]> {
    const { services } = this;
    const { agent, thread, conversationId, mode, signal = new AbortController().signal } = input;
    if (signal.aborted) return [];
    const held = effortHeld(services, agent, input.taskId);
    const wake = wakeText(input);
    if (!wake || !this.minds.ready(agent.id)) return [];

    const beside = input.callId !== undefined || this.speed.pace() === 'beside';
    const startedAt = services.clock.now();
    const ms = () => services.clock.now() - startedAt;
    const report = (outcome: string, result?: LookResult) => {
      if (result) this.speed.took(ms(), result.by);
      logRoute(services.log, { agentId: agent.id, wake: wake.from, outcome, ms: ms() }, result);
    };
    const look = this.minds.look({ agent, thread, conversationId, mode, held, beside, signal, ...wake });
    this.#track(look);

    const inTime = !beside && (await waitAtMost(maxWaitMs, raceAbort(signal, look)).catch(() => false));
    if (signal.aborted) report('cut');
    else if (inTime) return this.#apply(agent.id, await look, held, report);
    else {
      const keepLate = (result?: LookResult) => {
        if (result && !signal.aborted) deferHints(services, agent.id, thread, result.hints);
        report(!result ? 'failed' : beside ? 'beside' : 'cut', result);
      };
      this.#track(look.then(keepLate));
    }
    return [];
  }

  /** Notes colleagues' words while their turn runs. */
  noteColleagues(turn: ColleaguesTurn, runner: StructuredRunner): void {
    this.#track(noteColleaguesWords(this.services, turn, runner, this.minds));
  }

  async settle(): Promise<void> {
    while (this.#routing.size > 0) await Promise.all(this.#routing);
  }

  #apply(agentId: string, result: LookResult | undefined, held: boolean, report: Report): SubconsciousHint[] {
    const proposed = held ? undefined : result?.effort;
    if (proposed) keepSubconsciousEffort(this.services, agentId, proposed);
    const outcome = proposed ? `effort ${proposed.effort}` : result ? 'same effort' : 'failed';
    report(held ? 'held by request' : outcome, result);
    return result?.hints ?? [];
  }

  #track(work: Promise<unknown>): void {
    const running = work
      .catch(logQuietly(this.services.log, 'subconscious look not kept'))
      .finally(() => this.#routing.delete(running));
    this.#routing.add(running);
  }
}

type Report = (outcome: string, result?: LookResult) => void;

function logRoute(log: Log, fields: LogFields, result?: LookResult): void {
  const { hints, kept, dropped, fresh, by: model, usage } = result ?? {};
  const found = { hints: hints?.length, kept, dropped, fresh, model, use: usage && useFields(usage) };
  log.info('subconscious route', { ...fields, ...dropUndefined(found) });
}

/** Whether the agent, its task or its settings fix the effort. A proposal that no turn took is withdrawn first. */
function effortHeld(services: Services, agent: Agent, taskId?: string): boolean {
  const stale = wishesFor(services, agent.id);
  if (stale?.by === subconsciousId && stale.stepAt !== undefined) takeNextRoute(services.kv, agent.id, stale.stepAt);
  const { stepAt, effort } = wishesFor(services, agent.id, taskId) ?? {};
  return stepAt !== undefined || effort !== undefined || ownPolicy(agent).effort !== undefined;
}

function keepSubconsciousEffort({ kv, clock, secrets }: Services, agentId: string, { effort, why }: ProposedEffort) {
  const reason = cutText(oneLine(secrets.redact(why)), 200) || undefined;
  setNextRoute(kv, agentId, { effort, reason, by: subconsciousId, at: clock.now() });
}

/** Knows how fast each model has answered looks, and so whether a turn can afford to wait for one. */
class LookSpeed {
  /** By model, in milliseconds. */
  readonly #recent = new Map<string, number[]>();
  /** The model that answered last. */
  #lane = '';

  constructor(private readonly services: Pick<Services, 'router'>) {}

  pace(): 'wait' | 'beside' {
    const { away } = this.services.router.helperWatch;
    const median = upperMedian(this.#recent.get(away ?? this.#lane));
    return (median === undefined ? !away : isFastEnough(median)) ? 'wait' : 'beside';
  }

  /** One fast answer of a slow model wipes its past. */
  took(ms: number, model?: string): void {
    this.#lane = model || this.#lane;
    const before = this.#recent.get(this.#lane) ?? [];
    const recovered = !isFastEnough(upperMedian(before)) && isFastEnough(ms);
    const samples = recovered ? [ms] : [...before, ms].slice(-maxSamples);
    this.#recent.set(this.#lane, samples);
    this.services.router.helperWatch.medians.set(this.#lane, upperMedian(samples) ?? ms);
  }
}

function upperMedian(samples: number[] = []): number | undefined {
  return samples.toSorted((a, b) => a - b)[Math.floor(samples.length / 2)];
}
