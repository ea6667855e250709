import type { EngineEvent } from '../../engines/contract/engine-event.ts';
import type { ToolRegistry } from '../../tools/tool-registry.ts';
import { staysBeside } from '../answer/stays-beside.ts';

/** Cuts what a turn writes into the texts beside its tool calls and the closing one. */
export class StepTexts {
  #before = '';
  #latest = '';
  #answered = false;

  constructor(private readonly tools: Pick<ToolRegistry, 'get'>) {}

  /** The text that ends with this event, when more is to come. */
  see(event: EngineEvent): EngineEvent | undefined {
    const text = this.#latest.trim();
    if (event.type === 'text') {
      const whole = this.#answered && text ? this.#cut({ type: 'commentary', text, stays: 'always' }) : undefined;
      this.#latest += event.delta;
      return whole;
    }
    if (event.type === 'answered') this.#answered = true;
    else if (event.type === 'commentary') this.#latest = '';
    if (event.type !== 'tool_start' || event.parent || !text) return undefined;
    const stays = this.#answered ? 'always' : staysBeside(this.tools, event);
    return this.#cut({ type: 'commentary', text, stays });
  }

  /** Some engines give all that a turn wrote as its result, others only what came after the last call. */
  closing(text: string): string {
    const before = this.#before.trim();
    return text.startsWith(before) ? text.slice(before.length).trim() : text;
  }

  #cut(commentary: EngineEvent): EngineEvent {
    this.#before += this.#latest;
    this.#latest = '';
    this.#answered = false;
    return commentary;
  }
}
