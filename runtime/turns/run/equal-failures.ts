import { toJson } from '../../../common/columns.ts';
import { OstrelError } from '../../../common/errors.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { secondMs } from '../../../common/time/durations.ts';
import type { ToolEnd, ToolStart } from '../../engines/contract/engine-event.ts';

const maxInARow = 5;
/** A command that takes so long and then says no is how an agent waits: `sleep 2; test -f app.zip`. */
const waitMs = secondMs;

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

  constructor(private readonly clock: Clock) {}

  started({ callId, name, args }: ToolStart): void {
    this.#open.set(callId, { name, key: `${name} ${toJson(args)}`, since: this.clock.now() });
  }

  /** Gives the reason to end the turn, once there is one. */
  ended({ callId, ok, exitCode }: ToolEnd): OstrelError | undefined {
    const { name, key, since } = this.#open.get(callId) ?? { name: 'a tool', key: callId, since: Infinity };
    this.#open.delete(callId);
    this.#inARow = ok || key !== this.#last ? 0 : this.#inARow;
    this.#last = key;
    const hasWaited = exitCode !== undefined && this.clock.now() - since >= waitMs;
    if (!ok && !hasWaited) this.#inARow++;
    if (this.#inARow < maxInARow) return undefined;
    const message = `It tried the same thing ${maxInARow} times in a row (${name}), and it failed each time. Say what to do otherwise, or have it tried again.`;
    return new OstrelError('internal', message, { details: { noUse: true } });
  }
}
