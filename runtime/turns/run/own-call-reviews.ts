import type { JsonObject } from '../../../common/json.ts';
import { asNumber } from '../../../common/json.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { unrefTimers } from '../../../common/time/timers.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import type { Engine } from '../../engines/contract/engine.ts';
import type { EngineEvent, ToolStart } from '../../engines/contract/engine-event.ts';
import type { Services } from '../../services.ts';
import { maxWaitSeconds, reviewTimeout } from '../../tools/timeout-review.ts';
import type { Turn } from './turn.ts';

const defaultTimeoutSeconds = 600;
const tellWaitMs = 10 * secondMs;

/**
 * Has the long calls of an engine's own tools looked at when their time passes. The runtime cannot end such a call,
 * so the decision goes to the agent: into the running turn, or else into its next.
 */
export class OwnCallReviews {
  readonly #timers = new Map<string, unknown>();

  constructor(
    private readonly services: Services,
    private readonly turn: Turn,
    private readonly engine: Engine,
    private readonly signal: AbortSignal,
  ) {
    signal.addEventListener('abort', () => {
      for (const callId of this.#timers.keys()) this.#forget(callId);
    });
  }

  onEvent(event: EngineEvent): void {
    if (event.type === 'tool_end') this.#forget(event.callId);
    if (event.type !== 'tool_start' || !event.own || event.nested || this.signal.aborted) return;
    const seconds = timeoutSecondsOf(event.args);
    this.#lookAfter(seconds, event, seconds);
  }

  #lookAfter(seconds: number, call: ToolStart, elapsedSeconds: number): void {
    const review = () => this.#review(call, elapsedSeconds, seconds);
    const look = () => void guardedAsync(this.services.log, 'tool timeout review failed', review);
    this.#timers.set(call.callId, unrefTimers.set(look, seconds * secondMs));
  }

  async #review(call: ToolStart, elapsedSeconds: number, secondsSinceLastLook: number): Promise<void> {
    const { services, turn, signal } = this;
    const { name: tool, args, callId } = call;
    const { agent } = turn.work;
    const timeoutSeconds = timeoutSecondsOf(args);
    const overdue = { agent, tool, args, output: '', elapsedSeconds, timeoutSeconds, secondsSinceLastLook, signal };
    const decision = await reviewTimeout(services, turn.runId, overdue);
    if (!this.#timers.has(callId)) return;
    if (decision.action === 'wait') return this.#lookAfter(decision.seconds, call, elapsedSeconds + decision.seconds);

    const output = `My ${tool} call has run for ${elapsedSeconds} s and should be ended: ${decision.reason}`;
    const note = { tool: 'subconscious', args: {}, output };
    let arrived = false;
    const tell = async () => {
      arrived = (await this.engine.tell?.(turn.runId, note)) ?? false;
    };
    await waitAtMost(
      tellWaitMs,
      tell().catch(() => {}),
    );
    if (!arrived) services.subconscious.putBack(agent.id, turn.thread, { calls: [note] });
  }

  #forget(callId: string): void {
    unrefTimers.clear(this.#timers.get(callId));
    this.#timers.delete(callId);
  }
}

/** Coding agents name a call's time in milliseconds. */
function timeoutSecondsOf(args: JsonObject): number {
  const ms = asNumber(args.timeout) ?? asNumber(args.timeout_ms);
  return ms && ms > 0 ? Math.min(maxWaitSeconds, Math.ceil(ms / secondMs)) : defaultTimeoutSeconds;
}
