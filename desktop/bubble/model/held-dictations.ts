import { backoffDelay, backoffTable } from '../../../common/backoff.ts';
import { errorText } from '../../../common/errors.ts';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';
import type { Recording } from './recording.ts';

export interface HeldOptions {
  hear(recording: Recording): Promise<string>;
  /** A task is being sent, perhaps with these recordings. */
  busy(): boolean;
  /** Without words when there were none. */
  heard(words: string): void;
  settled(remaining: number): void;
  /** Where they outlive the app. */
  store?: { read(): Recording[]; keep(held: readonly Recording[]): void };
  log(line: string): void;
  timers?: Timers;
}

/** Recordings that could not be heard yet. They are tried again until their words come, or they go out as sound. */
export class HeldDictations {
  readonly #timers: Timers;
  #list: Recording[] = [];
  #tries = 0;
  #timer: unknown;
  #running = false;
  #closed = false;

  constructor(private readonly options: HeldOptions) {
    this.#timers = options.timers ?? unrefTimers;
    this.#list = options.store?.read() ?? [];
    this.#later();
  }

  /** The oldest first. */
  get list(): readonly Recording[] {
    return this.#list;
  }

  add(recording: Recording): void {
    if (!this.#list.includes(recording)) this.#hold([...this.#list, recording]);
    this.#tries = 0;
    this.#later();
  }

  /** They went along with a task. */
  sent(recordings: readonly Recording[]): void {
    this.#hold(this.#list.filter((one) => !recordings.includes(one)));
    this.#tries = 0;
    this.#later();
  }

  dispose(): void {
    this.#closed = true;
    this.#timers.clear(this.#timer);
  }

  #hold(list: Recording[]): void {
    this.#list = list;
    try {
      this.options.store?.keep(list);
    } catch (error) {
      this.options.log(`bubble recording not kept on disk: ${errorText(error) || 'error'}`);
    }
  }

  #later(): void {
    this.#timers.clear(this.#timer);
    if (this.#closed || this.#list.length === 0) return;
    this.#timer = this.#timers.set(() => void this.#again(), backoffDelay(++this.#tries, backoffTable.send));
  }

  async #again(): Promise<void> {
    if (this.#closed || this.#running) return;
    if (this.options.busy()) return this.#later();
    this.#running = true;
    await this.#hearAll().finally(() => (this.#running = false));
    if (this.#closed) return;
    this.options.settled(this.#list.length);
    this.#later();
  }

  async #hearAll(): Promise<void> {
    for (let next = this.#list[0]; next && !this.#closed; next = this.#list[0]) {
      const recording = next;
      try {
        const words = await this.options.hear(recording);
        // A task may have taken it along meanwhile.
        const isHeld = this.#list.includes(recording);
        this.#tries = 0;
        if (isHeld && !this.#closed) this.options.heard(words);
        // Those of a bubble that has ended are heard by the next one.
        if (!this.#closed) this.#hold(this.#list.filter((one) => one !== recording));
      } catch (error) {
        this.options.log(`bubble hear again failed: ${errorText(error) || 'error'}`);
        return;
      }
    }
  }
}
