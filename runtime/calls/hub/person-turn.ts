import type { Timers } from '../../../common/time/timers.ts';

/** The words of a sentence are there by then. Without any it was a cough. */
const wordsDueMs = 3000;
/** For a voice that lost the end of the sound. */
const longestSentenceMs = 60_000;

/** Whether the person has the word. Its start and end come from the sound, since words arrive late or never. */
export class PersonTurn {
  /** They speak, or have spoken and their words are still to come. */
  hasWord = false;
  /** They are heard right now. */
  speaks = false;
  #timer: unknown;
  /** Words on their way count no more. Those of a sentence that began since do. */
  #dropped = false;
  #beganSince = false;

  constructor(
    private readonly timers: Timers,
    private readonly changed: () => void,
  ) {}

  started(): void {
    this.#beganSince = true;
    this.speaks = true;
    this.#endAfter(longestSentenceMs);
    this.#set(true);
  }

  stopped(): void {
    if (!this.speaks) return;
    this.speaks = false;
    this.#endAfter(wordsDueMs);
  }

  /** Some words have come, and more may follow. */
  partial(): void {
    if (this.hasWord) this.#endAfter(this.speaks ? longestSentenceMs : wordsDueMs);
  }

  /** What was said until now is settled. */
  dropWords(): void {
    if (!this.hasWord || this.speaks) return;
    this.#dropped = true;
    this.#beganSince = false;
  }

  /** Whether the words that have just come count. */
  takeWords(): boolean {
    const count = !this.#dropped || (this.#beganSince && !this.speaks);
    this.#dropped = false;
    return count;
  }

  /** The words of a sentence are whole. While the person speaks on, they are those of the sentence before. */
  words(): void {
    if (!this.speaks) this.end();
  }

  /** Nobody listens any more, or nothing more will come. */
  end(): void {
    this.timers.clear(this.#timer);
    this.speaks = false;
    this.#dropped = false;
    this.#set(false);
  }

  #endAfter(ms: number): void {
    this.timers.clear(this.#timer);
    this.#timer = this.timers.set(() => this.end(), ms);
  }

  #set(hasWord: boolean): void {
    if (this.hasWord === hasWord) return;
    this.hasWord = hasWord;
    this.changed();
  }
}
