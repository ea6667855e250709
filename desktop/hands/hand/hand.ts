import type {
  HandsArgs,
  HandsButton,
  HandsGuard,
  HandsResults,
  InputReached,
  PathArgs,
} from '../../../common/desktop/hands.ts';
import { handsRefusals, maxPathPoints, personActiveMs } from '../../../common/desktop/hands.ts';
import { SerialQueue } from '../../../common/serial-queue.ts';
import { askExtension } from '../../platform/linux/services/screen/ask-extension.ts';
import { Desk } from '../../platform/x11/desk.ts';
import { stopShortcut } from '../../window/tray/stop-shortcut.ts';
import { personActive, Refusal } from '../refusal.ts';
import { Doorman, type Receiver } from '../screen/doorman.ts';
import { WindowFacts } from '../screen/window-facts.ts';
import { Gesture } from './gesture.ts';
import { HeldInputs } from './held-inputs.ts';
import { Keyboard, type Stroke } from './keyboard.ts';
import { symbolOfCharacter, symbolOfKey } from './keysyms.ts';
import { Person } from './person.ts';
import { Turn, whileHeld } from './turn.ts';

const buttons: Record<HandsButton, number> = { left: 1, middle: 2, right: 3 };
const wheelButtons = { up: 4, down: 5, left: 6, right: 7 };
const notchMs = 12;
const [escapeSymbol, followsPointer] = [0xff1b, 1];
/** In the pointer's state: any of its buttons, and the keys that change what others do. */
const [anyButton, changingKeys] = [0x1f00, 1 | 4 | 8 | 64];
const clickEndsMs = 2000;

interface Pointer {
  child: number;
  rootX: number;
  rootY: number;
  keyMask: number;
}

/** Moves the pointer and presses keys. Nothing slow happens here: the person's touch must end it at once. */
export class Hand {
  readonly #queue = new SerialQueue();
  readonly #keyboard: Keyboard;
  #gesture?: Gesture;
  #isDragging = false;
  #lettingGo?: Promise<void>;
  #person?: Person;

  static async on(display: string): Promise<Hand> {
    const desk = await Desk.connect(display);
    const facts = await WindowFacts.of(desk);
    const hand = new Hand(desk, facts, await HeldInputs.of(desk), await Turn.of(desk));
    hand.#person = await Person.watch(desk, hand.inputs, hand.turn, () => hand.#interrupt('person'));
    if (!hand.turn.isOthers) {
      await hand.inputs.releaseLeft();
      await hand.#keyboard.freeLeft();
    }
    return hand;
  }

  private constructor(
    readonly desk: Desk,
    private readonly facts: WindowFacts,
    private readonly inputs: HeldInputs,
    private readonly turn: Turn,
    private readonly doorman = new Doorman(facts),
  ) {
    this.#keyboard = new Keyboard(desk);
  }

  presence(): HandsResults['presence'] {
    return this.#person ? { idleMs: this.#person.idleMs } : { idleUnknown: true };
  }

  async cursor(): Promise<HandsResults['cursor']> {
    const { rootX, rootY, child } = await this.#pointer();
    const window = child && (await this.#titled(child));
    return { ...this.presence(), x: rootX, y: rootY, ...(window && { window }) };
  }

  /** Ends what is being played, and lets go of everything. */
  async release(): Promise<void> {
    this.#interrupt('stop');
    await this.#queue.run(async () => {
      if (!this.turn.isOthers) await this.inputs.releaseLeft();
    });
  }

  click({ x, y, button = 'left', count = 1 }: HandsArgs['click'], guard?: HandsGuard): Promise<InputReached> {
    return this.path({ steps: [x, y, 0], end: 'click', button, count, pressMs: 10, dwellMs: 10, gapMs: 40 }, guard);
  }

  move({ x, y }: HandsArgs['move'], guard?: HandsGuard): Promise<InputReached> {
    return this.path({ steps: [x, y, 0], end: 'none' }, guard);
  }

  scroll({ x, y, dx, dy }: HandsArgs['scroll'], guard?: HandsGuard): Promise<InputReached> {
    const steps = x === undefined || y === undefined ? [] : [x, y, 0];
    return this.path({ steps, end: 'wheel', dx, dy, dwellMs: 10 }, guard);
  }

  async path(args: PathArgs, guard?: HandsGuard): Promise<InputReached> {
    await this.#refuseOutside([...args.steps, ...(args.drag ?? [])]);
    return this.#play(guard, async (gesture) => {
      await this.#travel(gesture, args.steps);
      await gesture.pause(args.dwellMs ?? 0);
      if (args.end === 'click') return this.#click(gesture, args);
      if (args.end === 'drag') return this.#drag(gesture, args);
      if (args.end === 'wheel') return this.#turnWheel(gesture, args);
      return { window: await this.facts.listedIn((await this.#pointer()).child), pid: 0 };
    });
  }

  async type({ text }: HandsArgs['type'], guard?: HandsGuard): Promise<void> {
    const symbols = [...text.replace(/\r\n?/g, '\n')].map(symbolOfCharacter);
    await this.#play(guard, async (gesture) => {
      await this.#keyboard.read();
      await this.#keyboard.takeCapsLock();
      try {
        for (let at = 0; at < symbols.length; ) {
          const reached = await this.#keyboard.reach(symbols.slice(at));
          if (reached === 0) throw new Refusal('unavailable', `This keyboard has no key left for "${[...text][at]}".`);
          for (const symbol of symbols.slice(at, at + reached)) {
            gesture.goOn();
            const stroke = this.#keyboard.stroke(symbol);
            if (stroke) await this.#strike(stroke);
          }
          at += reached;
        }
      } finally {
        await this.#keyboard.giveBack();
      }
    });
  }

  async key({ vks, repeat = 1 }: HandsArgs['key'], guard?: HandsGuard): Promise<void> {
    if (vks.length === stopShortcut.codes.length && stopShortcut.codes.every((code) => vks.includes(code))) {
      throw new Refusal(
        handsRefusals.appBlocked,
        'With these keys the person stops all work. Agents leave them alone.',
      );
    }
    await this.#play(guard, async (gesture) => {
      await this.#keyboard.read();
      const keys = vks.map((code) => {
        const stroke = this.#keyboard.stroke(symbolOfKey(code) ?? 0);
        return stroke ?? raise(new Refusal('bad_request', `This keyboard has no key for the code ${code}.`));
      });
      const codes = [...new Set(keys.flatMap(({ shift, key }) => (shift === undefined ? [key] : [shift, key])))];
      for (let round = 0; round < repeat; round++) {
        await this.#whereKeysGo(() => codes.forEach((code) => void this.inputs.press('key', code)));
        await gesture.pause(8);
        for (const code of codes.reverse()) this.inputs.release('key', code);
        codes.reverse();
        await gesture.pause(4);
      }
    });
  }

  /** Everything is let go, and the screen's server knows it. */
  async close(): Promise<void> {
    this.#interrupt('stop');
    this.inputs.releaseAll();
    await this.desk.settled();
  }

  /** One input at a time, of one company. Whatever happens, nothing stays held down. */
  async #play(
    guard: HandsGuard | undefined,
    work: (gesture: Gesture) => Promise<Receiver | undefined>,
  ): Promise<InputReached> {
    return this.#queue.run(async () => {
      const gesture = new Gesture();
      if ((this.#person?.idleMs ?? 0) < personActiveMs) throw personActive();
      await this.turn.take();
      this.#gesture = gesture;
      try {
        await this.#clickIsOver(gesture);
        if ((await this.#pointer()).keyMask & (anyButton | changingKeys)) throw personActive();
        await this.doorman.expect(guard);
        gesture.goOn();
        const receiver = await work(gesture);
        gesture.goOn();
        const window = receiver?.window;
        return window ? { window, title: await this.facts.titleOf(window) } : {};
      } finally {
        await this.#letGo();
        await this.inputs.settled();
        this.#gesture = undefined;
        this.turn.give();
      }
    });
  }

  #interrupt(why: 'person' | 'stop'): void {
    const isPlaying = this.#gesture && !this.#gesture.isOver;
    this.#gesture?.end(why);
    if (isPlaying) void this.#letGo();
  }

  #letGo(): Promise<void> {
    this.#lettingGo ??= this.#releaseHeld().finally(() => {
      this.#lettingGo = undefined;
    });
    return this.#lettingGo;
  }

  async #releaseHeld(): Promise<void> {
    if (this.#isDragging) {
      this.#isDragging = false;
      // To let go would drop what is dragged there.
      const carries = await this.desk.ask<number>('GetSelectionOwner', await this.desk.atom('XdndSelection'));
      const giveUp = carries && this.#keyboard.stroke(escapeSymbol);
      if (giveUp) {
        this.inputs.press('key', giveUp.key);
        this.inputs.release('key', giveUp.key);
      }
    }
    this.inputs.releaseAll();
  }

  async #travel(gesture: Gesture, steps: number[]): Promise<void> {
    const start = performance.now();
    for (let at = 0; at + 2 < steps.length; at += 3) {
      const [x = 0, y = 0, t = 0] = steps.slice(at, at + 3);
      await gesture.pause(start + t - performance.now());
      this.inputs.move(Math.round(x), Math.round(y));
    }
  }

  async #click(
    gesture: Gesture,
    { button = 'left', count = 1, pressMs = 20, gapMs = 60, target }: PathArgs,
  ): Promise<Receiver> {
    const code = buttons[button];
    for (let press = 1; ; press++) {
      const receiver = await this.#wherePointerIs(() => this.inputs.press('button', code), target);
      await gesture.pause(pressMs);
      this.inputs.release('button', code);
      if (press >= count) return receiver;
      await gesture.pause(gapMs);
    }
  }

  async #drag(
    gesture: Gesture,
    { button = 'left', drag = [], downMs = 0, settleMs = 0, target }: PathArgs,
  ): Promise<Receiver> {
    await this.#keyboard.read();
    const code = buttons[button];
    const receiver = await this.#wherePointerIs(() => this.inputs.press('button', code), target);
    this.#isDragging = true;
    await gesture.pause(downMs);
    await this.#travel(gesture, drag);
    await gesture.pause(settleMs);
    // What is dropped on a window is an input too.
    await this.#wherePointerIs(() => this.inputs.release('button', code));
    this.#isDragging = false;
    return receiver;
  }

  async #turnWheel(gesture: Gesture, { dx = 0, dy = 0, wheel }: PathArgs): Promise<Receiver> {
    const planned = Math.abs(dx) + Math.abs(dy);
    gesture.wheel = { turned: 0, planned };
    const even = [...Array(planned).keys()].map((at) => [
      at * notchMs,
      at < Math.abs(dx) ? Math.sign(dx) : 0,
      at < Math.abs(dx) ? 0 : Math.sign(dy),
    ]);
    const entries = wheel ?? even.flat();
    const start = performance.now();
    let receiver: Receiver = { window: 0, pid: 0 };
    for (let at = 0; at + 2 < entries.length; at += 3) {
      const [t = 0, across = 0, down = 0] = entries.slice(at, at + 3);
      await gesture.pause(start + t - performance.now());
      const code = across
        ? across > 0
          ? wheelButtons.right
          : wheelButtons.left
        : down > 0
          ? wheelButtons.down
          : wheelButtons.up;
      const notches = Math.abs(across || down);
      receiver = await this.#wherePointerIs(() => {
        for (let notch = 0; notch < notches; notch++) {
          this.inputs.press('button', code);
          this.inputs.release('button', code);
        }
      });
      gesture.wheel.turned += notches;
    }
    return receiver;
  }

  async #strike({ key, shift }: Stroke): Promise<void> {
    await this.#whereKeysGo(() => {
      if (shift !== undefined) this.inputs.press('key', shift);
      this.inputs.press('key', key);
      this.inputs.release('key', key);
      if (shift !== undefined) this.inputs.release('key', shift);
    });
  }

  /** No other window comes between the look and the press. */
  #wherePointerIs(press: () => void, target?: number): Promise<Receiver> {
    return whileHeld(this.desk, async () => {
      const receiver = await this.doorman.admit((await this.#pointer()).child);
      if (target && !(await this.#belongsTo(receiver, target))) {
        throw new Refusal(
          handsRefusals.covered,
          'Another window lies over the target, so nothing was pressed. Look what is in front there, and bring the right window forward.',
        );
      }
      this.#gesture?.goOn();
      press();
      return receiver;
    });
  }

  /** To the window, or to a menu that its program has open. */
  async #belongsTo({ window, pid, isListed }: Receiver, target: number): Promise<boolean> {
    return window === target || (!isListed && pid > 0 && pid === (await this.facts.pidOf(target)));
  }

  #whereKeysGo(press: () => void): Promise<void> {
    return whileHeld(this.desk, async () => {
      const { focus } = await this.desk.ask<{ focus: number }>('GetInputFocus');
      const outermost = focus > followsPointer ? await this.facts.outermost(focus) : (await this.#pointer()).child;
      await this.doorman.admit(outermost);
      this.#gesture?.goOn();
      press();
    });
  }

  /** The window manager may hold the last click back for a moment, and keys would overtake it. */
  async #clickIsOver(gesture: Gesture): Promise<void> {
    for (let waited = 0; waited < clickEndsMs; waited += 5) {
      if (!((await this.#pointer()).keyMask & anyButton)) return;
      await gesture.pause(5);
    }
  }

  async #refuseOutside(points: number[]): Promise<void> {
    if (points.length > 2 * 3 * maxPathPoints) throw new Refusal('bad_request', 'This path has too many points.');
    const screens = await askExtension<{ x: number; y: number; width: number; height: number }[]>(
      this.desk,
      'xinerama',
      'QueryScreens',
    );
    for (let at = 0; at + 2 < points.length; at += 3) {
      const [px = 0, py = 0] = points.slice(at, at + 2);
      const isInside = screens.some(
        ({ x, y, width, height }) => px >= x && py >= y && px < x + width && py < y + height,
      );
      if (!isInside) throw new Refusal('bad_request', `The point ${px},${py} lies outside every screen.`);
    }
  }

  #pointer(): Promise<Pointer> {
    return this.desk.ask('QueryPointer', this.desk.root);
  }

  async #titled(outermost: number): Promise<string> {
    const titles = await Promise.all(
      (await this.facts.within(outermost, 1)).map((window) => this.facts.titleOf(window)),
    );
    return titles.find(Boolean) ?? '';
  }
}

function raise(error: Error): never {
  throw error;
}
