import type { XEvent } from 'x11';
import { attempt } from '../../../../../common/attempt.ts';
import { SerialQueue } from '../../../../../common/serial-queue.ts';
import type { Shortcuts } from '../../../services.ts';
import type { Desk } from '../../../x11/desk.ts';

const modifiers: Record<string, number> = { Shift: 1, Control: 4, Alt: 8, Super: 64 };
const allModifiers = 1 | 4 | 8 | 64;
/** Caps Lock and Num Lock count as modifiers too, so each state of them is a shortcut of its own. */
const locks = [0, 2, 16, 2 | 16];
const badAccess = 10;
const keepFlowing = 1;

interface Held {
  keycode: number;
  modifier: number;
  run(): void;
}

/** Keys that work whatever program has the focus. */
export class X11Shortcuts implements Shortcuts {
  readonly #held = new Map<string, Held>();
  /** A refusal doesn't say which request it answers. */
  readonly #requests = new SerialQueue();

  constructor(private readonly desk: Desk) {
    desk.onEvent((event) => this.#hear(event));
  }

  register(keys: string, run: () => void): Promise<boolean> {
    return this.#requests.run(async () => {
      const parts = keys.split('+');
      const keycode = await this.#keycode(parts.pop() ?? '');
      const modifier = parts.reduce((sum, part) => sum | (modifiers[part] ?? 0), 0);
      const held = { keycode, modifier, run };
      if (!(await this.#grab(held))) return false;
      this.#held.set(keys, held);
      return true;
    });
  }

  release(keys: string): void {
    const held = this.#held.get(keys);
    this.#held.delete(keys);
    if (held) this.#letGo(held);
  }

  async #grab(held: Held): Promise<boolean> {
    const { desk } = this;
    let isTaken = false;
    const refused = ({ error }: { error?: number }) => void (isTaken ||= error === badAccess);
    desk.client.on('error', refused);
    for (const lock of locks) {
      desk.do('GrabKey', desk.root, 0, held.modifier | lock, held.keycode, keepFlowing, keepFlowing);
    }
    await desk.settled().finally(() => desk.client.removeListener('error', refused));
    if (isTaken) this.#letGo(held);
    return !isTaken;
  }

  #letGo({ keycode, modifier }: Held): void {
    for (const lock of locks) this.desk.do('UngrabKey', this.desk.root, keycode, modifier | lock);
  }

  /** Of a letter or a digit. */
  async #keycode(key: string): Promise<number> {
    const { first, last } = this.desk.keys;
    const symbols = await this.desk.ask<number[][]>('GetKeyboardMapping', first, last - first + 1);
    const found = symbols.findIndex((of) => key.length === 1 && of.includes(key.toLowerCase().charCodeAt(0)));
    if (found < 0) throw new Error(`This keyboard has no ${key}.`);
    return first + found;
  }

  #hear({ name, keycode, buttons }: XEvent): void {
    if (name !== 'KeyPress') return;
    for (const held of [...this.#held.values()]) {
      if (held.keycode === keycode && held.modifier === (buttons & allModifiers)) attempt(held.run);
    }
  }
}
