import { waitAtMost } from '../../../common/time/wait-at-most.ts';

/** By such a silence a provider notices that the person has finished. 16-bit PCM. */
export const endOfSpeech = new Uint8Array(48 * 1000);

/** A voice that nobody hears any more still writes down what the person said last. */
export class LastWords {
  isAwaited = false;
  #came = () => {};

  async wait(ms: number): Promise<void> {
    this.isAwaited = true;
    await waitAtMost(ms, new Promise<void>((resolve) => (this.#came = resolve)));
  }

  came(): void {
    this.#came();
  }
}
