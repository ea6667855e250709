import { setTimeout as pause } from 'node:timers/promises';
import { askExtension, type Extension } from '../../platform/linux/services/screen/ask-extension.ts';
import type { Desk } from '../../platform/x11/desk.ts';

const shiftSymbol = 0xffe1;
/** So that another start finds the keys that a killed one has left in use. */
const noteName = '_TAMSEL_SPARE_KEYS';
/** Every program reads the whole layout anew when a key changes. */
const readLayoutMs = 60;
/** What was typed last may still wait to be read by the layout it was typed in. */
const readTypedMs = 300;
const mostBound = 12;
const coreKeyboard = 0x100;
const capsLock = 2;

export interface Stroke {
  key: number;
  /** Held with it. */
  shift?: number;
}

/** Where the characters lie on the person's keyboard. Those on no key get a spare one for a while. */
export class Keyboard {
  #rows: number[][] = [];
  #group = 0;
  #hadCapsLock = false;
  readonly #bound = new Map<number, number>();

  constructor(private readonly desk: Desk) {}

  /** Before each use, since the person may have changed the layout. */
  async read(): Promise<void> {
    const { first, last } = this.desk.keys;
    const [rows, { group }] = await Promise.all([
      this.desk.ask<number[][]>('GetKeyboardMapping', first, last - first + 1),
      this.#state(),
    ]);
    this.#rows = rows;
    this.#group = group;
  }

  /** Until `giveBack`, letters come as they are. */
  async takeCapsLock(): Promise<void> {
    this.#hadCapsLock = ((await this.#state()).lockedMods & capsLock) !== 0;
    if (this.#hadCapsLock) await this.#setCapsLock(false);
  }

  stroke(symbol: number): Stroke | undefined {
    const bound = this.#bound.get(symbol);
    if (bound !== undefined) return { key: bound };
    const shift = this.#keyWith(shiftSymbol, 0);
    for (const level of [0, 1]) {
      const key = this.#keyWith(symbol, level);
      if (key !== undefined) return level === 0 ? { key } : { key, shift };
    }
    return undefined;
  }

  /** How many of these symbols from the first on can be typed, once some have got spare keys. */
  async reach(symbols: number[]): Promise<number> {
    const missing: number[] = [];
    let count = 0;
    for (const symbol of symbols) {
      if (!this.stroke(symbol) && !missing.includes(symbol)) {
        if (missing.length === mostBound) break;
        missing.push(symbol);
      }
      count++;
    }
    if (missing.length > 0) await this.#bind(missing);
    const reached = symbols.slice(0, count).findIndex((symbol) => !this.stroke(symbol));
    return reached < 0 ? count : reached;
  }

  async giveBack(): Promise<void> {
    if (this.#hadCapsLock) await this.#setCapsLock(true);
    this.#hadCapsLock = false;
    if (this.#bound.size === 0) return;
    await pause(readTypedMs);
    await this.#free([...this.#bound.values()]);
  }

  /** What a killed program has left. */
  async freeLeft(): Promise<void> {
    await this.#free(await this.desk.property(this.desk.root, noteName));
  }

  async #bind(symbols: number[]): Promise<void> {
    const isSpare = (row: number[]) => row.every((symbol) => symbol === 0);
    const spare = this.#rows.flatMap((row, at) => (isSpare(row) ? this.desk.keys.first + at : []));
    if (spare.length < symbols.length + this.#bound.size) {
      await pause(readTypedMs);
      await this.#free([...this.#bound.values()]);
    }
    const taken = new Set(this.#bound.values());
    const free = spare.filter((key) => !taken.has(key));
    const fresh = new Map(symbols.slice(0, free.length).map((symbol, at) => [free[at] ?? 0, symbol]));
    for (const [key, symbol] of fresh) this.#bound.set(symbol, key);
    await this.desk.setProperty(this.desk.root, noteName, 'CARDINAL', [...this.#bound.values()]);
    this.#change(fresh);
    await this.desk.settled();
    await pause(readLayoutMs);
  }

  async #free(keys: number[]): Promise<void> {
    this.#change(new Map(keys.map((key) => [key, 0])));
    this.#bound.clear();
    if (keys.length > 0) await this.desk.setProperty(this.desk.root, noteName, 'CARDINAL', []);
  }

  /** Neighbours together: every program hears of each request, and a window manager may be busy for a while. */
  #change(symbols: ReadonlyMap<number, number>): void {
    for (const first of symbols.keys()) {
      if (symbols.has(first - 1)) continue;
      const run: number[] = [];
      for (let key = first; symbols.has(key); key++) run.push(...levelsOf(symbols.get(key) ?? 0));
      this.desk.do('ChangeKeyboardMapping', first, 2, run);
    }
  }

  /** A layout has two columns for each of its languages. */
  #keyWith(symbol: number, level: number): number | undefined {
    const found = this.#rows.findIndex((row) => {
      const hasOwn = this.#group === 1 && (row[2] || row[3]);
      return row[(hasOwn ? 2 : 0) + level] === symbol && (this.#group < 2 || symbol >= 0xff00);
    });
    return found < 0 ? undefined : this.desk.keys.first + found;
  }

  #state(): Promise<{ group: number; lockedMods: number }> {
    return askExtension(this.desk, 'xkb', 'GetState', coreKeyboard);
  }

  async #setCapsLock(on: boolean): Promise<void> {
    const xkb = await this.desk.ask<Extension>('require', 'xkb');
    xkb.LatchLockState?.(coreKeyboard, capsLock, on ? capsLock : 0, false, 0, 0, 0, false, 0);
  }
}

/** Programs know a shortcut with Shift by its capital letter. */
function levelsOf(symbol: number): [plain: number, shifted: number] {
  const isSmallLetter = symbol >= 0x61 && symbol <= 0x7a;
  return [symbol, isSmallLetter ? symbol - 0x20 : symbol];
}
