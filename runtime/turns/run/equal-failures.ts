import { toJson } from '../../../common/columns.ts';
import { OstrelError } from '../../../common/errors.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { secondMs } from '../../../common/time/durations.ts';
import type { ToolEnd, ToolStart } from '../../engines/contract/engine-event.ts';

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

interface OpenCall {
  name: string;
  key: string;
  since: number;
}

/** A model may make one failing call until its steps run out, and do so again in each further try. */
export class EqualFailures {
  readonly #open = new Map<string, OpenCall>();
  #last = '';
  #inARow = 0;
  #cost = 0;

  constructor(private readonly clock: Clock) {}

  started({ callId, name, args }: ToolStart): void {
    this.#open.set(callId, { name, key: `${name} ${toJson(args)}`, since: this.clock.now() });
  }

  /** Gives the reason to end the turn, once there is one. */
  ended({ callId, ok, exitCode }: ToolEnd): OstrelError | undefined {
    const { name, key, since } = this.#open.get(callId) ?? { name: 'a tool', key: callId, since: Infinity };
    this.#open.delete(callId);
    if (ok || key !== this.#last) this.#inARow = this.#cost = 0;
    this.#last = key;
    if (ok) return undefined;
    const tookMs = exitCode === undefined ? 0 : this.clock.now() - since;
    const waited = costs.find(({ fromMs }) => tookMs >= fromMs);
    this.#inARow++;
    this.#cost += waited?.cost ?? quickCost;
    if (this.#cost < maxCost) return undefined;
    const message = `It tried the same thing ${this.#inARow} times in a row (${name}), and it failed each time. Say what to do otherwise, or have it tried again.`;
    // What was waited for may have come by the next try.
    return new OstrelError('internal', message, { details: waited ? { outOfSteps: true } : { noUse: true } });
  }
}
