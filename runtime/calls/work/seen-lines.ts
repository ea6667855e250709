import { secondMs } from '../../../common/time/durations.ts';

const sameTurnMs = 30 * secondMs;

interface ShownPrompt {
  from: number;
  at: number;
  /** The turn that got it. */
  runId?: string;
  /** The turn took a step after it. */
  wasRead?: boolean;
  /** More went into that turn since. */
  relayed?: boolean;
}

/** How far one agent has seen a call. */
export class SeenLines {
  /** The first line that it has not seen. */
  next = 0;
  #prompt?: ShownPrompt;

  /**
   * The agent's prompt is written. Written again for the same turn, it shows the same lines; what a turn got and never
   * worked with counts as unseen.
   */
  beginPrompt(runId: string | undefined, at: number): void {
    const last = this.#prompt;
    const isSame = last && last.runId === runId && (runId !== undefined || at - last.at < sameTurnMs);
    if (last && (isSame ? !last.relayed : last.runId && !last.wasRead)) this.next = last.from;
    if (!isSame) this.#prompt = { from: this.next, at, runId };
  }

  /** It got the lines before this one otherwise than in a prompt. */
  relayed(next: number): void {
    this.next = Math.max(this.next, next);
    if (this.#prompt) this.#prompt.relayed = true;
  }

  /** Lines that were handed in never arrived. */
  handBack(from: number): void {
    this.next = Math.min(this.next, from);
  }

  tookStep(runId: string): void {
    if (this.#prompt?.runId === runId) this.#prompt.wasRead = true;
  }

  turnEnded(runId: string, isDone: boolean): void {
    if (this.#prompt?.runId !== runId) return;
    if (!this.#prompt.wasRead && !isDone) this.handBack(this.#prompt.from);
    this.#prompt = undefined;
  }
}
