import { secondMs } from '../../../../common/time/durations.ts';

const maxMuteMs = 15 * secondMs;

/** Silences a voice on the device that plays it. */
export class OutputMute {
  #on = false;
  #end?: NodeJS.Timeout;

  constructor(private readonly apply: (on: boolean) => void) {}

  forAWhile(): void {
    this.forGood();
    this.#end = setTimeout(() => this.lift(), maxMuteMs).unref();
  }

  forGood(): void {
    clearTimeout(this.#end);
    this.#set(true);
  }

  lift(): void {
    clearTimeout(this.#end);
    this.#set(false);
  }

  /** The voice has ended, and stays as it is. */
  close(): void {
    clearTimeout(this.#end);
  }

  #set(on: boolean): void {
    if (on === this.#on) return;
    this.#on = on;
    this.apply(on);
  }
}
