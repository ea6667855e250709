import type { XEvent } from 'x11';
import type { PressedKey } from '../web-tabs.ts';
import type { Desk } from './desk.ts';
import { keyName } from './key-names.ts';

const held = { shift: 1, ctrl: 4, alt: 8, meta: 64 };
/** Caps Lock and Num Lock count as modifiers too. */
const [capsLock, numLock] = [2, 16];
const commanding = held.ctrl | held.alt | held.meta;
const anyKey = 0;
const anyModifier = 0x8000;
const alone = /^(F\d+|Escape)$/;
const [flowing, waiting] = [1, 0];
/** What becomes of a key that waits: its window gets it, or the next one waits as well. */
const [handOn, takeAndWait] = [5, 4];
/** A key that is held down is released and pressed again within no time. */
const repeatMs = 15;

type Hear = (key: PressedKey) => boolean;

/**
 * Keys that a program may take for commands, before the browser's window gets them. Each of them waits for this process,
 * and the mouse for none.
 */
export class ViewKeys {
  readonly #listeners = new Map<number, Hear>();
  /** The key that was taken and is still down. */
  #taken?: { keycode: number; key: PressedKey; hear: Hear; release?: NodeJS.Timeout };

  static async open(desk: Desk): Promise<ViewKeys> {
    const { first, last } = desk.keys;
    return new ViewKeys(desk, await desk.ask<number[][]>('GetKeyboardMapping', first, last - first + 1));
  }

  private constructor(
    private readonly desk: Desk,
    private readonly symbols: number[][],
  ) {
    desk.onEvent((event) => {
      if (event.name === 'KeyPress') this.#press(event);
      if (event.name === 'KeyRelease') this.#release(event);
    });
  }

  watch(window: number, hear: Hear): void {
    const grab = (key: number, modifiers: number) =>
      this.desk.do('GrabKey', window, 0, modifiers, key, flowing, waiting);
    this.#listeners.set(window, hear);
    const known = held.shift | capsLock | numLock | commanding;
    for (let modifiers = 1; modifiers <= known; modifiers++) {
      if ((modifiers & ~known) === 0 && modifiers & commanding) grab(anyKey, modifiers);
    }
    for (const [at, symbols] of this.symbols.entries()) {
      if (alone.test(keyName(symbols, false))) grab(this.desk.keys.first + at, anyModifier);
    }
  }

  forget(window: number): void {
    this.#listeners.delete(window);
  }

  #press({ wid, keycode, buttons }: XEvent): void {
    const hear = this.#listeners.get(wid);
    const isRepeat = this.#taken?.keycode === keycode;
    clearTimeout(this.#taken?.release);
    if (!isRepeat) this.#end();
    const has = (modifier: number) => (buttons & modifier) !== 0;
    const key: PressedKey = {
      key: keyName(this.symbols[keycode - this.desk.keys.first] ?? [], has(held.shift)),
      ctrl: has(held.ctrl),
      shift: has(held.shift),
      alt: has(held.alt),
      meta: has(held.meta),
      phase: 'down',
    };
    const isTaken = hear?.(key) ?? false;
    if (hear && isTaken) this.#taken = { keycode, key, hear };
    this.desk.do('AllowEvents', isTaken ? takeAndWait : handOn, 0);
  }

  #release({ keycode }: XEvent): void {
    if (this.#taken?.keycode === keycode) this.#taken.release = setTimeout(() => this.#end(), repeatMs);
    this.desk.do('AllowEvents', takeAndWait, 0);
  }

  #end(): void {
    const taken = this.#taken;
    this.#taken = undefined;
    if (taken) taken.hear({ ...taken.key, phase: 'up' });
  }
}
