import type { EngineEvent } from '../../engines/contract/engine-event.ts';

/**
 * The engines over a model's API give all that a turn wrote as its result. This tells the words written before a
 * tool call from the answer, as the other engines do themselves.
 */
export class StepTexts {
  #before = '';
  #latest = '';

  /** The commentary that this event makes of the text before it. */
  see(event: EngineEvent): EngineEvent | undefined {
    if (event.type === 'text') this.#latest += event.delta;
    else if (event.type === 'commentary') this.#latest = '';
    if (event.type !== 'tool_start' || !this.#latest.trim()) return undefined;
    const text = this.#latest.trim();
    this.#before += this.#latest;
    this.#latest = '';
    return { type: 'commentary', text };
  }

  /** A model that answered first and had nothing to add after its last call keeps that answer. */
  answerIn(text: string): string {
    const before = this.#before.trim();
    const closing = text.startsWith(before) ? text.slice(before.length).trim() : text;
    return before ? closing || text : text;
  }
}
