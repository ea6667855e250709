import x11 from 'x11';
import type { Desk } from './desk.ts';

const edge = 5;
const corner = 10;
const inputOnly = 2;
const cursorFont = 'cursor';
const black = { R: 0, G: 0, B: 0 };
const white = { R: 0xffff, G: 0xffff, B: 0xffff };

/** By the number with which a window manager is told of them: where they lie, and their picture in the font of pointers. */
const parts = [
  { across: 'start', down: 'start', picture: 134 },
  { across: 'middle', down: 'start', picture: 138 },
  { across: 'end', down: 'start', picture: 136 },
  { across: 'end', down: 'middle', picture: 96 },
  { across: 'end', down: 'end', picture: 14 },
  { across: 'middle', down: 'end', picture: 16 },
  { across: 'start', down: 'end', picture: 12 },
  { across: 'start', down: 'middle', picture: 70 },
] as const;

/** What the person pulls to make a window larger or smaller. It lies unseen over whatever the window shows. */
export class Edges {
  readonly #windows: number[];

  constructor(
    private readonly desk: Desk,
    frame: number,
  ) {
    const { client } = desk;
    const font = client.AllocID();
    desk.do('OpenFont', font, cursorFont);
    const eventMask = x11.eventMask.ButtonPress | x11.eventMask.ButtonRelease | x11.eventMask.Button1Motion;
    this.#windows = parts.map(({ picture }) => {
      const [window, cursor] = [client.AllocID(), client.AllocID()];
      desk.do('CreateGlyphCursor', cursor, font, font, picture, picture + 1, black, white);
      desk.do('CreateWindow', window, frame, 0, 0, 1, 1, 0, 0, inputOnly, 0, { eventMask, cursor });
      return window;
    });
    desk.do('CloseFont', font);
  }

  /** The number of the one with this window, for the window manager. */
  numberOf(window: number): number | undefined {
    const at = this.#windows.indexOf(window);
    return at < 0 ? undefined : at;
  }

  fit({ width, height }: { width: number; height: number }): void {
    for (const [at, { across, down }] of parts.entries()) {
      const thick = across === 'middle' || down === 'middle' ? edge : corner;
      const [x, wide] = span(across, width, thick);
      const [y, high] = span(down, height, thick);
      this.desk.do('MoveResizeWindow', this.#windows[at], x, y, wide, high);
    }
  }

  /** Above what has come into the window since. */
  raise(): void {
    for (const window of this.#windows) this.desk.do('RaiseWindow', window);
  }

  /** A window that fills the screen has none: there, a scrollbar reaches to the very edge. */
  show(shown: boolean): void {
    for (const window of this.#windows) this.desk.do(shown ? 'MapWindow' : 'UnmapWindow', window);
  }
}

function span(part: 'start' | 'middle' | 'end', whole: number, thick: number): [from: number, length: number] {
  if (part === 'middle') return [corner, Math.max(1, whole - 2 * corner)];
  return [part === 'start' ? 0 : whole - thick, thick];
}
