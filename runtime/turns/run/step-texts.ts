import type { EngineEvent } from '../../engines/contract/engine-event.ts';
import type { ToolRegistry } from '../../tools/tool-registry.ts';
import { type Stays, staysBeside } from '../answer/stays-beside.ts';

/** Cuts what a turn writes into the texts beside its tool calls and the closing one. */
export class StepTexts {
  readonly #before: string[] = [];
  #latest = '';
  #answered = false;

  constructor(private readonly tools: Pick<ToolRegistry, 'get'>) {}

  /** The text that ends with this event, when more is to come. */
  see(event: EngineEvent): EngineEvent | undefined {
    if (event.type === 'text') {
      const whole = this.#answered ? this.#cut('always') : undefined;
      this.#latest += event.delta;
      return whole;
    }
    if (event.type === 'answered') this.#answered = true;
    else if (event.type === 'commentary') this.#latest = '';
    // The calls of a sub-agent come in between; those of a script are the agent's own.
    if (event.type !== 'tool_start' || (event.parent && !event.nested)) return undefined;
    return this.#cut(this.#answered ? 'always' : staysBeside(this.tools, event));
  }

  /** Some engines give all that a turn wrote as its result, others only what came after the last call. */
  closing(text: string): string {
    let rest = text.trim();
    if (rest === this.#latest.trim()) return rest;
    for (const before of this.#before) {
      if (!rest.startsWith(before)) return text;
      rest = rest.slice(before.length).trimStart();
    }
    return rest;
  }

  #cut(stays: Stays): EngineEvent | undefined {
    const text = this.#latest.trim();
    const answered = this.#answered || undefined;
    this.#latest = '';
    this.#answered = false;
    if (!text) return undefined;
    this.#before.push(text);
    return { type: 'commentary', text, stays, answered };
  }
}
