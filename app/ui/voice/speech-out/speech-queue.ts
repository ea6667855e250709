import { attempt } from '../../../../common/attempt.ts';
import { dropUndefined } from '../../../../common/columns.ts';
import type { ParamsOf } from '../../../../common/methods/methods.ts';
import { type Clock, systemClock } from '../../../../common/time/clock.ts';

/**
 * A line as it is to be heard, from the chat to the loudspeaker. Whatever else a line needs is declared in `voice.speak`;
 * then the voices of browser, phone and PC don't compile until they say what they make of it.
 */
export type SpokenLine = ParamsOf<'voice.speak'>;

/** How this device reads what says nothing else. The voice may also be the name of one of its system. */
export type UsualReading = Omit<SpokenLine, 'text'>;

/** Each line ends by its `onEnd`, once, unless it was stopped before. */
export interface SpeechEngine {
  /** `onSound` tells when sound starts and stops within the line. */
  play(line: SpokenLine, onEnd: () => void, onSound: (sounds: boolean) => void): void;
  /** Says how many characters of the line were spoken. */
  stop(): number;
  /** Keeps silent within the line, or goes on with it. */
  pause?(on: boolean): void;
  /** Whether it can do so within the line under way. */
  pauses?(): boolean;
  /** A microphone may hear the line, whatever echo the browser takes out of it. */
  echoes?(): boolean;
  /** The line that probably comes next. */
  ahead?(line: SpokenLine): void;
  /** Wakes what makes the voice. */
  warm?(usual: UsualReading): void;
}

interface WaitingLine {
  channel: symbol;
  /** As this device reads when it begins. */
  line(): SpokenLine;
  done?(): void;
}

export interface SpeechChannel {
  /** `done` is not called for a line that was cancelled. */
  speak(line: SpokenLine, done?: () => void): void;
  /** Gives how many characters of the line under way were spoken. */
  cancel(): number;
  ahead(line: SpokenLine): void;
  warm(): void;
}

/** Speaks one line after another, and knows whether sound comes out: the microphone must not take it for the person. */
export class SpeechQueue {
  #waiting: WaitingLine[] = [];
  #current?: WaitingLine;
  /** Of the current line; not known at its start. */
  #sounds?: boolean;
  #quietSince = Number.NEGATIVE_INFINITY;

  constructor(
    private readonly engine: SpeechEngine,
    private readonly clock: Clock = systemClock,
  ) {}

  channel(usualReading: () => UsualReading): SpeechChannel {
    const channel = Symbol();
    const usual = () => attempt(usualReading) ?? {};
    const asRead = (line: SpokenLine): SpokenLine => ({ ...usual(), ...dropUndefined<SpokenLine>(line) });
    return {
      speak: (line, done) => {
        this.#waiting.push({ channel, line: () => asRead(line), done });
        this.#next();
      },
      cancel: () => this.#cancel(channel),
      ahead: (line) => this.engine.ahead?.(asRead(line)),
      warm: () => this.engine.warm?.(usual()),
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
    const next = this.#waiting.shift();
    if (!next) return;
    this.#current = next;
    this.#sounds = undefined;
    const end = () => this.#end(next);
    try {
      this.engine.play(next.line(), end, (sounds) => this.#hear(next, sounds));
    } catch (error) {
      console.error('[voice] a line was not spoken', error);
      end();
    }
  }

  #hear(line: WaitingLine, sounds: boolean): void {
    if (line !== this.#current) return;
    if (this.#sounds && !sounds) this.#quietSince = this.clock.now();
    this.#sounds = sounds;
  }

  #end(line: WaitingLine): void {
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
