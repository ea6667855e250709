import type { XEvent } from 'x11';
import { dayMs } from '../../../common/time/durations.ts';
import { askExtension, type Extension } from '../../platform/linux/services/screen/ask-extension.ts';
import type { Desk } from '../../platform/x11/desk.ts';
import { type HeldInputs, rawEvents } from './held-inputs.ts';
import type { Turn } from './turn.ts';

const allMasters = 1;

/** Hears each touch of the person's mouse, keys and screen, whatever window it is for. */
export class Person {
  #lastTouch: number;
  /** A while ago until one is seen. */
  #lastPress = performance.now() - dayMs;

  static async watch(desk: Desk, inputs: HeldInputs, turn: Turn, onTouch: () => void): Promise<Person> {
    // Until the first touch is seen, the screen saver's word counts.
    const saver = askExtension<{ idle: number }>(desk, 'screen-saver', 'QueryInfo', desk.root);
    const { idle } = await saver.catch(() => ({ idle: 0 }));
    const person = new Person(performance.now() - idle, inputs, turn, onTouch);
    desk.onEvent((event) => person.#hear(event));
    const input = await desk.ask<Extension>('require', 'xinput');
    const mask = ['RawKeyPress', 'RawButtonPress', 'RawMotion', 'RawTouchBegin', 'RawTouchUpdate'];
    input.XISelectEvents?.(desk.root, { deviceId: allMasters, mask });
    await desk.settled();
    return person;
  }

  private constructor(
    lastTouch: number,
    private readonly inputs: HeldInputs,
    private readonly turn: Turn,
    private readonly onTouch: () => void,
  ) {
    this.#lastTouch = lastTouch;
  }

  get idleMs(): number {
    return Math.max(0, Math.round(performance.now() - this.#lastTouch));
  }

  /** Without the mouse's moves. */
  get pressedMs(): number {
    return Math.round(performance.now() - this.#lastPress);
  }

  #hear({ evtype = 0, sourceId, detail = 0 }: XEvent): void {
    if (sourceId === undefined || evtype < rawEvents.keyDown) return;
    if (this.inputs.devices.has(sourceId)) {
      // Beside agents, remote desktops use these devices too, and whoever sits there is a person.
      if (this.inputs.isEcho(evtype, detail) || this.turn.isOthers) return;
    }
    this.#lastTouch = performance.now();
    if (rawEvents.presses.includes(evtype)) this.#lastPress = this.#lastTouch;
    this.onTouch();
  }
}
