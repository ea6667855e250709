import { nextRound } from '../../../machine/next-round.ts';
import type { Pixels } from '../../../machine/png/pixels.ts';
import type { Rectangle } from '../../platform/shell.ts';
import type { Desk } from '../../platform/x11/desk.ts';
import { Refusal } from '../refusal.ts';

const asPixels = 2;
const allPlanes = 0xffffffff;
/** A large screen at once would hold up all that is asked meanwhile. */
const stripPixels = 150_000;

/** A picture of a part of the screen, shrunk while it is read. */
export class ScreenStrips {
  readonly #width: number;
  readonly #height: number;

  constructor(
    private readonly desk: Desk,
    private readonly area: Rectangle,
    maxEdge: number,
  ) {
    const scale = Math.min(1, maxEdge / Math.max(area.width, area.height));
    this.#width = Math.max(1, Math.round(area.width * scale));
    this.#height = Math.max(1, Math.round(area.height * scale));
  }

  async take(): Promise<Pixels> {
    const [width, height] = [this.#width, this.#height];
    const pixels = Buffer.alloc(width * height * 3);
    const rows = Math.max(1, Math.floor((stripPixels / this.area.width) * (height / this.area.height)));
    for (let first = 0; first < height; first += rows) {
      const last = Math.min(height, first + rows);
      const top = this.#sourceRow(first);
      const points = await this.#strip(top, this.#sourceRow(last) - top);
      for (let row = first; row < last; row++) {
        this.#shrinkRow(points, this.#sourceRow(row) - top, this.#sourceRow(row + 1) - top, pixels, row * width * 3);
      }
      await nextRound();
    }
    return { width, height, channels: 3, pixels };
  }

  #sourceRow(row: number): number {
    return Math.floor((row * this.area.height) / this.#height);
  }

  async #strip(top: number, height: number): Promise<Uint8Array> {
    const { x, y, width } = this.area;
    const image = this.desk.ask<{ data: Buffer }>(
      'GetImage',
      asPixels,
      this.desk.root,
      x,
      y + top,
      width,
      height,
      allPlanes,
    );
    const { data } = await image;
    if (data.length !== width * height * 4) throw new Refusal('unavailable', 'The screen has too few colors.');
    return data;
  }

  /** Each new point is the mean of those it covers. The screen gives blue first. */
  #shrinkRow(points: Uint8Array, top: number, bottom: number, into: Buffer, start: number): void {
    const { width } = this.area;
    const target = this.#width;
    let at = start;
    for (let column = 0; column < target; column++) {
      const left = Math.floor((column * width) / target);
      const right = Math.floor(((column + 1) * width) / target);
      let red = 0;
      let green = 0;
      let blue = 0;
      for (let row = top; row < bottom; row++) {
        const end = (row * width + right) * 4;
        for (let from = (row * width + left) * 4; from < end; from += 4) {
          blue += points[from] as number;
          green += points[from + 1] as number;
          red += points[from + 2] as number;
        }
      }
      const count = (right - left) * (bottom - top);
      into[at++] = Math.round(red / count);
      into[at++] = Math.round(green / count);
      into[at++] = Math.round(blue / count);
    }
  }
}
