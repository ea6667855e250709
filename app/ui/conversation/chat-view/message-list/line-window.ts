import type { Line } from '../../../data/lines/line.ts';

const startSize = 80;
const step = 40;
const shrinkAbove = 400;

/** The newest of a chat's loaded lines: those that are rendered. */
export class LineWindow {
  #size = startSize;
  #firstId?: string;

  /** While the person reads further up, new lines lengthen the window instead of pushing its first lines out. */
  of(lines: readonly Line[], atBottom: boolean): readonly Line[] {
    const first = atBottom ? -1 : lines.findIndex(({ id }) => id === this.#firstId);
    if (first >= 0) this.#size = Math.max(this.#size, lines.length - first);
    if (atBottom && this.#size > shrinkAbove) this.#size = startSize;
    const shown = lines.slice(-this.#size);
    this.#firstId = shown[0]?.id;
    return shown;
  }

  hidesSomeOf(lines: readonly Line[]): boolean {
    return lines.length > this.#size;
  }

  /** Lengthens the window back to that line. False when it holds it already. */
  reach(lines: readonly Line[], index: number): boolean {
    if (lines.length - index <= this.#size) return false;
    this.#size = lines.length - index;
    return true;
  }

  grow(by = step): void {
    this.#size += by;
  }
}
