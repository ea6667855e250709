import { type Capture, openCapture } from '../../../common/sound/open-capture.ts';
import { audioLimits } from '../../../common/sound/pcm.ts';
import { Resampler } from '../../../common/sound/resampler.ts';

const pieceBytes = audioLimits.sampleRate * 2;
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
  #sending: Promise<void> = Promise.resolve();
  #isDropped = false;

  static async open(): Promise<PageTake> {
    const take = new PageTake();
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

  /** All of it has arrived; fails when some of it could not be handed over. */
  async finish(): Promise<void> {
    this.#capture?.close();
    const rest = this.#resampler?.flush();
    if (rest) this.#push(rest);
    this.#send();
    await this.#sending;
  }

  drop(): void {
    this.#isDropped = true;
    this.#capture?.close();
  }

  #add(samples: Float32Array, rate: number): void {
    this.#resampler ??= new Resampler(rate, audioLimits.sampleRate, { lowPass: true });
    this.#push(this.#resampler.push(samples));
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
    this.#sending = this.#sending.then(() => this.#post(piece, at));
    // Whoever finishes the take hears of it.
    this.#sending.catch(() => {});
  }

  async #post(piece: Blob, at: number): Promise<void> {
    for (let left = tries; left > 0 && !this.#isDropped; left--) {
      const answer = await fetch(`/take/${this.number}?at=${at}`, { method: 'POST', body: piece }).catch(
        () => undefined,
      );
      if (answer?.ok) return;
      await new Promise((resolve) => setTimeout(resolve, pauseMs));
    }
    if (!this.#isDropped) throw new Error('The recording was not taken.');
  }
}
