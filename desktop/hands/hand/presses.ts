import { handsRefusals } from '../../../common/desktop/hands.ts';
import type { Desk } from '../../platform/x11/desk.ts';
import { Refusal } from '../refusal.ts';
import type { Doorman, Receiver } from '../screen/doorman.ts';
import type { WindowFacts } from '../screen/window-facts.ts';
import type { Gesture } from './gesture.ts';
import type { HeldInputs } from './held-inputs.ts';
import type { Keyboard, Stroke } from './keyboard.ts';
import { whileHeld } from './turn.ts';

const [escapeSymbol, followsPointer] = [0xff1b, 1];

interface Pointer {
  child: number;
  rootX: number;
  rootY: number;
  keyMask: number;
}

/** Presses only where agents may, and lets go whatever happens. */
export class Presses {
  isDragging = false;
  #lettingGo?: Promise<void>;

  constructor(
    private readonly desk: Desk,
    private readonly facts: WindowFacts,
    readonly inputs: HeldInputs,
    readonly keyboard: Keyboard,
    private readonly doorman: Doorman,
  ) {}

  letGo(): Promise<void> {
    this.#lettingGo ??= this.#releaseHeld().finally(() => {
      this.#lettingGo = undefined;
    });
    return this.#lettingGo;
  }

  /** Of what a program held that was killed. */
  async letGoLeft(): Promise<void> {
    const left = await this.inputs.left();
    if (left.buttons.length > 0) {
      await this.keyboard.read();
      await this.#giveUpDrag();
    }
    await this.inputs.releaseLeft(left);
  }

  async #releaseHeld(): Promise<void> {
    if (this.isDragging) await this.#giveUpDrag();
    this.isDragging = false;
    this.inputs.releaseAll();
  }

  /** To let go would drop what is dragged there. */
  async #giveUpDrag(): Promise<void> {
    const carries = await this.desk.ask<number>('GetSelectionOwner', await this.desk.atom('XdndSelection'));
    const giveUp = carries && this.keyboard.stroke(escapeSymbol);
    if (!giveUp) return;
    this.inputs.press('key', giveUp.key);
    this.inputs.release('key', giveUp.key);
  }

  strike(gesture: Gesture, { key, shift }: Stroke, target?: number): Promise<Receiver> {
    const press = () => {
      if (shift !== undefined) this.inputs.press('key', shift);
      this.inputs.press('key', key);
      this.inputs.release('key', key);
      if (shift !== undefined) this.inputs.release('key', shift);
    };
    return this.whereKeysGo(gesture, press, target);
  }

  /** No other window comes between the look and the press. */
  wherePointerIs(gesture: Gesture, press: () => void, target?: number): Promise<Receiver> {
    return whileHeld(this.desk, async () => {
      const receiver = await this.doorman.admit((await this.pointer()).child);
      if (target && !(await this.#belongsTo(receiver, target))) {
        throw new Refusal(
          handsRefusals.covered,
          'Another window lies over the target, so nothing was pressed. Look what is in front there, and bring the right window forward.',
        );
      }
      gesture.goOn();
      press();
      return receiver;
    });
  }

  /** To the window, or to a menu that its program has open. */
  async #belongsTo({ window, pid, isListed }: Receiver, target: number): Promise<boolean> {
    return window === target || (!isListed && pid > 0 && pid === (await this.facts.pidOf(target)));
  }

  whereKeysGo(gesture: Gesture, press: () => void, target?: number): Promise<Receiver> {
    return whileHeld(this.desk, async () => {
      const { focus } = await this.desk.ask<{ focus: number }>('GetInputFocus');
      const outermost = focus > followsPointer ? await this.facts.outermost(focus) : (await this.pointer()).child;
      const receiver = await this.doorman.admit(outermost);
      if (target && !(await this.#belongsTo(receiver, target))) {
        throw new Refusal(
          'conflict',
          'Another window has the keyboard now, so nothing more was typed. Look what has arrived, and bring the right window forward.',
        );
      }
      gesture.goOn();
      press();
      return receiver;
    });
  }

  pointer(): Promise<Pointer> {
    return this.desk.ask('QueryPointer', this.desk.root);
  }
}
