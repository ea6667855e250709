import { type Capture, openCapture } from '../../../common/sound/open-capture.ts';
import { audioLimits } from '../../../common/sound/pcm.ts';
import { Resampler } from '../../../common/sound/resampler.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';

const pieceBytes = audioLimits.sampleRate * 2;
/** The sound of a moment comes with the block that is being filled, while the one before may still be on its way. */
const blocksBehind = 2;
const longestWaitMs = 1000;
const tries = 5;
const pauseMs = 300;

let lastNumber = Date.now();

/** A recording. Its sound goes to the desktop process while it grows, so an hour of it is as safe as a second. */
export class PageTake {
  readonly number = ++lastNumber;
  #capture?: Capture;
  #resampler?: Resampler;
  #waiting: Uint8Array<ArrayBuffer>[] = [];
  #waitingBytes = 0;
  #sent = 0;
  /** Whether all so far has arrived. */
  #sending = Promise.resolve(true);
  #isDropped = false;
  #blocks = 0;
  /** Heard at each block. */
  #onBlock = () => {};

  /** `onFull` hears when no more of it is taken. */
  static async open(onFull = () => {}): Promise<PageTake> {
    const take = new PageTake(onFull);
    // As it is: what hears it knows better than a filter what is noise.
    const plain = { echoCancellation: false, noiseSuppression: false, autoGainControl: false };
    take.#capture = await openCapture({
      mediaDevices: navigator.mediaDevices,
      constraints: plain,
      sampleRate: audioLimits.sampleRate,
      onSamples: (samples, rate) => take.#add(samples, rate),
    });
    return take;
  }

  private constructor(private readonly onFull: () => void) {}

  /** False when its end did not arrive. */
  async finish(): Promise<boolean> {
    await waitAtMost(longestWaitMs, this.#heardUntilNow());
    if (this.#isDropped) return false;
    this.#capture?.close();
    const rest = this.#resampler?.flush();
    if (rest) this.#push(rest);
    this.#send();
    return this.#sending;
  }

  #heardUntilNow(): Promise<void> {
    const last = this.#blocks + blocksBehind;
    return new Promise((resolve) => {
      this.#onBlock = () => this.#blocks >= last && resolve();
    });
  }

  drop(): void {
    this.#isDropped = true;
    this.#capture?.close();
    void this.#sending.then(() => fetch(this.#address, { method: 'DELETE' })).catch(() => {});
  }

  get #address(): string {
    return `/take/${this.number}`;
  }

  #add(samples: Float32Array, rate: number): void {
    this.#resampler ??= new Resampler(rate, audioLimits.sampleRate, { lowPass: true });
    this.#push(this.#resampler.push(samples));
    this.#blocks++;
    this.#onBlock();
    if (this.#waitingBytes >= pieceBytes) this.#send();
  }

  #push(sound: Uint8Array<ArrayBuffer>): void {
    this.#waiting.push(sound);
    this.#waitingBytes += sound.length;
  }

  #send(): void {
    const piece = new Blob(this.#waiting);
    const at = this.#sent;
    this.#waiting = [];
    this.#waitingBytes = 0;
    this.#sent += piece.size;
    if (piece.size === 0) return;
    this.#sending = this.#sending.then(async (isWhole) => {
      const isTaken = isWhole && (await this.#post(piece, at));
      if (isWhole && !isTaken && !this.#isDropped) this.onFull();
      return isTaken;
    });
  }

  async #post(piece: Blob, at: number): Promise<boolean> {
    for (let left = tries; left > 0 && !this.#isDropped; left--) {
      const sending = fetch(`${this.#address}?at=${at}`, { method: 'POST', body: piece });
      const answer = await sending.catch(() => undefined);
      if (answer?.ok) return true;
      await new Promise((resolve) => setTimeout(resolve, pauseMs));
    }
    return false;
  }
}
