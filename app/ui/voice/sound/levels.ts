import { clamp } from '../../../../common/clamp.ts';

const quietestDb = -60;
const loudestDb = -10;

/** How far a meter stands out, from 0 to 1. */
export function meterLevel(level: number): number {
  if (!(level > 0)) return 0;
  return clamp((20 * Math.log10(level) - quietestDb) / (loudestDb - quietestDb), 0, 1);
}

/** The last levels of a microphone. It grows with every block of sound, so whoever draws it looks at `version`. */
export class LevelHistory {
  version = 0;
  #next = 0;
  readonly #values: Float32Array;

  constructor(readonly size = 48) {
    this.#values = new Float32Array(size);
  }

  push(level: number): void {
    this.#values[this.#next] = clamp(level, 0, 1);
    this.#next = (this.#next + 1) % this.size;
    this.version++;
  }

  clear(): void {
    this.#values.fill(0);
    this.#next = 0;
    this.version++;
  }

  /** From the oldest to the newest. */
  list(): number[] {
    return [...this.#values.subarray(this.#next), ...this.#values.subarray(0, this.#next)];
  }
}
