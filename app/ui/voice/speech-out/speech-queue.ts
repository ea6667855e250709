import { attempt } from '../../../../common/attempt.ts';
import { type Clock, systemClock } from '../../../../common/time/clock.ts';
import type { ReadingOptions, SpeechEngine } from './speech-engine.ts';

interface Line {
  channel: symbol;
  text: string;
  options(): ReadingOptions;
  done?(): void;
}

export interface SpeechChannel {
  /** `done` is not called for a line that was cancelled. */
  speak(text: string, done?: () => void): void;
  /** Gives how many characters of the line under way were spoken. */
  cancel(): number;
  ahead(text: string): void;
  warm(): void;
}

/** Speaks one line after another, and knows whether sound comes out: the microphone must not take it for the person. */
export class SpeechQueue {
  #waiting: Line[] = [];
  #current?: Line;
  /** Of the current line; not known at its start. */
  #sounds?: boolean;
  #quietSince = Number.NEGATIVE_INFINITY;

  constructor(
    private readonly engine: SpeechEngine,
    private readonly clock: Clock = systemClock,
  ) {}

  channel(readingOptions: () => ReadingOptions): SpeechChannel {
    const channel = Symbol();
    const options = () => attempt(readingOptions) ?? {};
    return {
      speak: (text, done) => {
        this.#waiting.push({ channel, text, options, done });
        this.#next();
      },
      cancel: () => this.#cancel(channel),
      ahead: (text) => this.engine.ahead?.(text, options()),
      warm: () => this.engine.warm?.(options()),
    };
  }

  /** Also for so many milliseconds after the last sound. */
  speaking(lookBackMs = 0): boolean {
    if (this.#current && this.#sounds !== false) return true;
    return this.clock.now() - this.#quietSince < lookBackMs;
  }

  pause(on: boolean): void {
    this.engine.pause?.(on);
  }

  pauses(): boolean {
    return this.engine.pauses?.() ?? false;
  }

  echoes(): boolean {
    return this.engine.echoes?.() ?? false;
  }

  #next(): void {
    if (this.#current) return;
    const line = this.#waiting.shift();
    if (!line) return;
    this.#current = line;
    this.#sounds = undefined;
    const end = () => this.#end(line);
    try {
      this.engine.play(line.text, line.options(), end, (sounds) => this.#hear(line, sounds));
    } catch (error) {
      console.error('[voice] a line was not spoken', error);
      end();
    }
  }

  #hear(line: Line, sounds: boolean): void {
    if (line !== this.#current) return;
    if (this.#sounds && !sounds) this.#quietSince = this.clock.now();
    this.#sounds = sounds;
  }

  #end(line: Line): void {
    if (line !== this.#current) return;
    this.#leaveCurrent();
    try {
      line.done?.();
    } finally {
      this.#next();
    }
  }

  #cancel(channel: symbol): number {
    this.#waiting = this.#waiting.filter((line) => line.channel !== channel);
    if (this.#current?.channel !== channel) return 0;
    this.#leaveCurrent();
    const spoken = this.engine.stop();
    this.#next();
    return spoken;
  }

  #leaveCurrent(): void {
    this.#current = undefined;
    if (this.#sounds !== false) this.#quietSince = this.clock.now();
  }
}
