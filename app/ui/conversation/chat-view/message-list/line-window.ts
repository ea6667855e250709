import type { Line } from '../../../data/lines/line.ts';

const startSize = 80;
const step = 40;
const linesAbove = 10;
const maxRendered = 400;

/** The loaded lines that are rendered: the newest, or far back in the history a stretch around what the person reads. */
export class LineWindow {
  /** From the first rendered line to the newest loaded one. */
  #size = startSize;
  #firstId?: string;

  /** While the person reads further up, new lines lengthen the window instead of pushing its first lines out. */
  of(lines: readonly Line[], atBottom: boolean): readonly Line[] {
    const first = atBottom ? -1 : lines.findIndex(({ id }) => id === this.#firstId);
    if (first >= 0) this.#size = Math.max(this.#size, lines.length - first);
    if (atBottom && this.#size > maxRendered) this.#size = startSize;
    this.#size = Math.min(this.#size, Math.max(lines.length, maxRendered));
    const shown = lines.slice(-this.#size).slice(0, maxRendered);
    this.#firstId = shown[0]?.id;
    return shown;
  }

  hidesSomeOf(lines: readonly Line[]): boolean {
    return lines.length > this.#size;
  }

  get hidesNewest(): boolean {
    return this.#size > maxRendered;
  }

  /** Moves the window to that line and a few before it. False when it holds the line already. */
  reach(lines: readonly Line[], index: number): boolean {
    const size = lines.length - index;
    if (size <= this.#size && size > this.#size - maxRendered) return false;
    this.#size = size + linesAbove;
    this.#firstId = undefined;
    return true;
  }

  moveOn(): void {
    this.#size -= step;
    this.#firstId = undefined;
  }

  grow(by = step): void {
    this.#size += by;
  }
}
