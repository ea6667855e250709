import { attempt } from '../../../../common/attempt.ts';
import { asObjects, type JsonObject } from '../../../../common/json.ts';

interface Line {
  text: string;
  taken?(): void;
  sent?: boolean;
}

/**
 * The lines that are on their way into a turn. For a line, Codex cuts off the message that the model is writing, and
 * keeps nothing of it: so they wait until that message is whole.
 */
export class SteeredLines {
  #lines: Line[] = [];
  /** The message that the model is writing. */
  #open?: unknown;

  constructor(private readonly send: (texts: string[]) => void) {}

  add(text: string, taken?: () => void): void {
    this.#lines.push({ text, taken });
    this.#sendWaiting();
  }

  recall(taken: () => void): boolean {
    const at = this.#lines.findIndex((line) => line.taken === taken && !line.sent);
    return at >= 0 && this.#lines.splice(at, 1).length === 1;
  }

  started({ type, id, content }: JsonObject): void {
    if (type === 'agentMessage') this.#open = id;
    if (type !== 'userMessage') return;
    const read = new Set(asObjects(content).map(({ text }) => text));
    const taken = this.#lines.filter(({ text }) => read.has(text));
    this.#lines = this.#lines.filter((line) => !taken.includes(line));
    for (const line of taken) attempt(() => line.taken?.());
  }

  completed({ id }: JsonObject): void {
    if (id === this.#open) this.stepEnded();
  }

  /** The model has ended its step. A message that broke off before never completes. */
  stepEnded(): void {
    this.#open = undefined;
    this.#sendWaiting();
  }

  #sendWaiting(): void {
    const waiting = this.#lines.filter(({ sent }) => !sent);
    if (this.#open !== undefined || waiting.length === 0) return;
    for (const line of waiting) line.sent = true;
    this.send(waiting.map(({ text }) => text));
  }
}
