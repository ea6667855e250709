import { asObject } from '../../../../common/json.ts';

const mostAtOnce = 12;
/** Whatever else goes over the line waits behind what is on its way. */
const quickMs = 400;
/** A smaller piece says nothing of the line. */
const largeBytes = 256 * 1024;

/**
 * How many pieces of files are on their way from a PC at the same time: over a quick line enough that neither disk nor line
 * waits for the other, over a slow one a single piece, for people's words go over the same line.
 */
export class TurnsOnLine {
  #most = 1;
  #asking = 0;
  readonly #waiting: (() => void)[] = [];

  async run(ask: () => Promise<unknown>): Promise<unknown> {
    if (this.#asking >= this.#most) await new Promise<void>((next) => this.#waiting.push(next));
    else this.#asking++;
    const start = performance.now();
    try {
      const piece = await ask();
      const { data } = asObject(piece);
      const isLarge = (Buffer.isBuffer(data) || typeof data === 'string') && data.length >= largeBytes;
      if (isLarge) this.#most = Math.min(mostAtOnce, this.#most + 1);
      return piece;
    } finally {
      if (performance.now() - start > quickMs) this.#most = 1;
      this.#asking--;
      for (; this.#asking < this.#most && this.#waiting.length > 0; this.#asking++) this.#waiting.shift()?.();
    }
  }
}
