import { toJson } from '../../../common/columns.ts';
import { OstrelError } from '../../../common/errors.ts';
import type { ToolEnd, ToolStart } from '../../engines/contract/engine-event.ts';

const maxInARow = 5;

/** A model may make one failing call until its steps run out, and do so again in each further try. */
export class EqualFailures {
  readonly #open = new Map<string, string>();
  #last = '';
  #inARow = 0;

  started({ callId, name, args }: ToolStart): void {
    this.#open.set(callId, `${name} ${toJson(args)}`);
  }

  /** Gives the reason to end the turn, once there is one. */
  ended({ callId, ok }: ToolEnd): OstrelError | undefined {
    const call = this.#open.get(callId) ?? callId;
    this.#open.delete(callId);
    this.#inARow = ok || call !== this.#last ? 0 : this.#inARow;
    this.#last = call;
    if (!ok) this.#inARow++;
    if (this.#inARow < maxInARow) return undefined;
    const message = `The model made the same failing call ${maxInARow} times in a row.`;
    return new OstrelError('internal', message, { details: { noUse: true } });
  }
}
