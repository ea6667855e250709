import type { LiveInput } from '../../../../common/browser/live-input.ts';
import { type Deferred, deferred } from '../../../../common/deferred.ts';
import { OstrelError } from '../../../../common/errors.ts';
import { lostText, RpcError } from '../../foundation/link/rpc-error.ts';
import { wheelPixels } from './remote-input.ts';

const mostWaiting = 300;
const finishMs = 5000;
/** Queues whose browser has yet to answer a click, a key or a text. */
const unfinished = new Map<InputQueue, Deferred<void>>();

/**
 * For before an agent's browser is handed back: an input that came later would take it over again. What takes too long to
 * send is thrown away.
 */
export async function finishInputs(agentId: string): Promise<void> {
  const queues = [...unfinished].filter(([queue]) => queue.options.agentId === agentId);
  const sent = Promise.all(queues.map(([, { promise }]) => promise));
  await Promise.race([sent, new Promise((resolve) => setTimeout(resolve, finishMs))]);
  for (const [queue] of queues) queue.clear();
}

interface Sent {
  tab: string;
  input: LiveInput;
}

interface InputQueueOptions {
  send(tab: string, input: LiveInput): Promise<unknown>;
  onError(error: unknown): void;
  /** How many may be on their way at once. */
  inFlight?: number;
  /** Whose browser it is. */
  agentId?: string;
}

const gapText =
  'The connection broke while you typed, and some of it may be missing. Click into the field and type it again.';

/**
 * Sends in order what a person does. After a refusal, what they did since is thrown away. Where a key may be lost, no
 * more are sent until the person has turned to the field again: a password with a hole looks like any other.
 */
export class InputQueue {
  #waiting: Sent[] = [];
  #inFlight = 0;
  #movesInFlight = 0;
  #generation = 0;
  #hasGap = false;

  constructor(readonly options: InputQueueOptions) {}

  get pending(): number {
    return this.#waiting.length;
  }

  push(tab: string, input: LiveInput): void {
    if (corrects(input)) this.#hasGap = false;
    if (this.#hasGap && !isPassing(input)) return;
    const last = this.#waiting.at(-1);
    const merged = last?.tab === tab ? merge(last.input, input) : undefined;
    if (merged) this.#waiting.splice(-1, 1, { tab, input: merged });
    else if (this.#waiting.length < mostWaiting) this.#waiting.push({ tab, input });
    else if (!isMove(input)) {
      this.options.onError(new OstrelError('rate_limited', 'Too much input at once. Wait a moment.'));
    }
    this.#pump();
    this.#noteFinished();
  }

  clear(): void {
    this.#waiting = [];
    this.#noteFinished();
  }

  #pump(): void {
    while (this.#inFlight < Math.max(1, this.options.inFlight ?? 1)) {
      const [next, more] = this.#waiting;
      if (!next || (!more && this.#movesInFlight > 0 && isMove(next.input))) return;
      this.#waiting.shift();
      void this.#send(next);
    }
  }

  #noteFinished(): void {
    const isBusy = this.#inFlight > this.#movesInFlight || this.#waiting.some(({ input }) => !isMove(input));
    if (isBusy && !unfinished.has(this)) unfinished.set(this, deferred());
    if (isBusy) return;
    unfinished.get(this)?.resolve();
    unfinished.delete(this);
  }

  async #send({ tab, input }: Sent): Promise<void> {
    const generation = this.#generation;
    const moves = isMove(input) ? 1 : 0;
    this.#inFlight++;
    this.#movesInFlight += moves;
    try {
      await this.options.send(tab, input);
    } catch (error) {
      const lost = isLost(error);
      if (!(lost && isPassing(input)) && generation === this.#generation) {
        this.#generation++;
        this.#hasGap = lost;
        this.clear();
        const said = lost ? new Error(gapText) : error;
        if (!moves) this.options.onError(said ?? new Error('The page did not take that input.'));
      }
    }
    this.#inFlight--;
    this.#movesInFlight -= moves;
    this.#pump();
    this.#noteFinished();
  }
}

/** Of moves only the last counts, and turns of the wheel add up. */
function merge(last: LiveInput, next: LiveInput): LiveInput | undefined {
  if (isMove(last) && isMove(next)) return next;
  if (last.kind !== 'wheel' || next.kind !== 'wheel') return undefined;
  return {
    ...next,
    deltaX: wheelPixels(last.deltaX + next.deltaX),
    deltaY: wheelPixels(last.deltaY + next.deltaY),
  };
}

function isMove(input: LiveInput): boolean {
  return input.kind === 'mouse' && input.type === 'move';
}

/** The next one makes up for it. */
function isPassing(input: LiveInput): boolean {
  return isMove(input) || input.kind === 'wheel';
}

/** A click, or a key with which somebody goes to a field or empties it. */
function corrects(input: LiveInput): boolean {
  if (input.kind === 'mouse') return input.type === 'down';
  return input.kind === 'key' && input.type === 'down' && /^(?:Tab|Backspace|Delete)$/.test(input.key);
}

function isLost(error: unknown): boolean {
  return error instanceof RpcError && error.message === lostText;
}
