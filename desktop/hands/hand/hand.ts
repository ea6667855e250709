import type { XEvent } from 'x11';
import {
  type HandsArgs,
  type HandsGuard,
  type HandsResults,
  handsRefusals,
  type InputReached,
  maxPathPoints,
  type PathArgs,
  personActiveMs,
} from '../../../common/desktop/hands.ts';
import { SerialQueue } from '../../../common/serial-queue.ts';
import { dayMs } from '../../../common/time/durations.ts';
import { askExtension, type Extension } from '../../platform/linux/services/screen/ask-extension.ts';
import { Desk } from '../../platform/x11/desk.ts';
import { stopShortcut } from '../../window/tray/stop-shortcut.ts';
import { personActive, Refusal } from '../refusal.ts';
import { Doorman, type Receiver } from '../screen/doorman.ts';
import { WindowFacts } from '../screen/window-facts.ts';
import { Gesture } from './gesture.ts';
import { HeldInputs, rawEvents } from './held-inputs.ts';
import { Keyboard } from './keyboard.ts';
import { symbolOfCharacter, symbolOfKey } from './keysyms.ts';
import { click, drag, travel, turnWheel } from './pointer-moves.ts';
import { Presses } from './presses.ts';
import { Turn } from './turn.ts';

/** In the pointer's state: any of its buttons, and the keys that change what others do. */
const [anyButton, changingKeys] = [0x1f00, 1 | 4 | 8 | 64];
const clickEndsMs = 2000;
/** Between two keys. Else no other program gets at the screen while a long text is typed. */
const othersTurnMs = 4;

const allMasters = 1;

/** Moves the pointer and presses keys. Nothing slow happens here: the person's touch must end it at once. */
export class Hand {
  readonly #queue = new SerialQueue();
  readonly #keyboard: Keyboard;
  readonly #presses: Presses;
  #gesture?: Gesture;
  #person?: Person;
  #stops = 0;

  static async on(display: string): Promise<Hand> {
    const desk = await Desk.connect(display);
    const facts = await WindowFacts.of(desk);
    const hand = new Hand(desk, facts, await HeldInputs.of(desk), await Turn.of(desk));
    hand.#person = await Person.watch(desk, hand.inputs, hand.turn, () => hand.#interrupt('person'));
    if (!hand.turn.isOthers) {
      await hand.#presses.letGoLeft();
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
    this.#presses = new Presses(desk, facts, inputs, this.#keyboard, doorman);
  }

  presence(): HandsResults['presence'] {
    return this.#person ? { idleMs: this.#person.idleMs, pressedMs: this.#person.pressedMs } : { idleUnknown: true };
  }

  async cursor(): Promise<HandsResults['cursor']> {
    const { rootX, rootY, child } = await this.#presses.pointer();
    const window = child && (await this.#titled(child));
    return { ...this.presence(), x: rootX, y: rootY, ...(window && { window }) };
  }

  /** How often all input was ended. What was asked for before the last time is not played any more. */
  get stops(): number {
    return this.#stops;
  }

  /** Ends what is being played and what waits for its turn, and lets go of everything. */
  async release(): Promise<void> {
    this.#stops++;
    this.#interrupt('stop');
    await this.#queue.run(async () => {
      if (!this.turn.isOthers) await this.#presses.letGoLeft();
    });
  }

  click({ x, y, button = 'left', count = 1, target }: HandsArgs['click'], guard?: HandsGuard): Promise<InputReached> {
    const press = { button, count, pressMs: 10, dwellMs: 10, gapMs: 40, target };
    return this.path({ steps: [x, y, 0], end: 'click', ...press }, guard);
  }

  move({ x, y }: HandsArgs['move'], guard?: HandsGuard): Promise<InputReached> {
    return this.path({ steps: [x, y, 0], end: 'none' }, guard);
  }

  scroll({ x, y, dx, dy }: HandsArgs['scroll'], guard?: HandsGuard): Promise<InputReached> {
    const steps = x === undefined || y === undefined ? [] : [x, y, 0];
    return this.path({ steps, end: 'wheel', dx, dy, dwellMs: 10 }, guard);
  }

  async path(args: PathArgs, guard?: HandsGuard, since = this.#stops): Promise<InputReached> {
    await this.#refuseOutside(args.steps, args.drag ?? []);
    const played = async (gesture: Gesture) => {
      await travel(this.#presses, gesture, args.steps);
      await gesture.pause(args.dwellMs ?? 0);
      if (args.end === 'click') return click(this.#presses, gesture, args);
      if (args.end === 'drag') return drag(this.#presses, gesture, args);
      if (args.end === 'wheel') return turnWheel(this.#presses, gesture, args);
      return { window: await this.facts.listedIn((await this.#presses.pointer()).child), pid: 0 };
    };
    return this.#play(guard, played, since);
  }

  async type({ text, target }: HandsArgs['type'], guard?: HandsGuard): Promise<void> {
    const symbols = [...text.replace(/\r\n?/g, '\n')].map(symbolOfCharacter);
    await this.#play(guard, async (gesture) => {
      await this.#keyboard.read();
      await this.#keyboard.takeCapsLock();
      // A window that comes to the front meanwhile gets none of it.
      let into = target;
      try {
        for (let at = 0; at < symbols.length; ) {
          const reached = await this.#keyboard.reach(symbols.slice(at));
          if (reached === 0) throw new Refusal('unavailable', `This keyboard has no key left for "${[...text][at]}".`);
          for (const symbol of symbols.slice(at, at + reached)) {
            gesture.goOn();
            const stroke = this.#keyboard.stroke(symbol);
            const taker = stroke && (await this.#presses.strike(gesture, stroke, into));
            if (taker?.isListed) into ??= taker.window;
            await gesture.pause(othersTurnMs);
          }
          at += reached;
        }
      } finally {
        await this.#keyboard.giveBack();
      }
    });
  }

  async key({ vks, repeat = 1, target }: HandsArgs['key'], guard?: HandsGuard): Promise<void> {
    if (new Set(vks).size === stopShortcut.codes.length && stopShortcut.codes.every((code) => vks.includes(code))) {
      throw new Refusal(
        handsRefusals.appBlocked,
        'With these keys the person stops all work. Agents leave them alone.',
      );
    }
    const symbols = vks.map(
      (code) => symbolOfKey(code) ?? raise(new Refusal('bad_request', `No keyboard has a key for the code ${code}.`)),
    );
    await this.#play(guard, async (gesture) => {
      await this.#keyboard.read();
      try {
        // A Russian, Greek or Hebrew keyboard has no "s" for its shortcut.
        await this.#keyboard.reach(symbols);
        const keys = symbols.map(
          (symbol, at) =>
            this.#keyboard.stroke(symbol) ??
            raise(new Refusal('unavailable', `This keyboard has no key left for the code ${vks[at]}.`)),
        );
        const codes = [...new Set(keys.flatMap(({ shift, key }) => (shift === undefined ? [key] : [shift, key])))];
        for (let round = 0; round < repeat; round++) {
          const press = () => codes.forEach((code) => void this.inputs.press('key', code));
          // The first round may change the window, as it should.
          await this.#presses.whereKeysGo(gesture, press, round === 0 ? target : undefined);
          await gesture.pause(8);
          for (const code of codes.reverse()) this.inputs.release('key', code);
          codes.reverse();
          await gesture.pause(4);
        }
      } finally {
        await this.#keyboard.giveBack();
      }
    });
  }

  /** Everything is let go, and the screen's server knows it. */
  async close(): Promise<void> {
    this.#interrupt('stop');
    await this.#presses.letGo();
    await this.desk.settled();
  }

  /** One input at a time, of one company. Whatever happens, nothing stays held down. */
  async #play(
    guard: HandsGuard | undefined,
    work: (gesture: Gesture) => Promise<Receiver | undefined>,
    since = this.#stops,
  ): Promise<InputReached> {
    return this.#queue.run(async () => {
      const gesture = new Gesture();
      await this.turn.take();
      this.#gesture = gesture;
      try {
        if (since !== this.#stops) gesture.end('stop');
        gesture.goOn();
        if ((this.#person?.idleMs ?? 0) < personActiveMs) throw personActive();
        await this.#clickIsOver(gesture);
        if ((await this.#presses.pointer()).keyMask & (anyButton | changingKeys)) throw personActive();
        await this.doorman.expect(guard);
        gesture.goOn();
        const receiver = await work(gesture);
        gesture.goOn();
        const window = receiver?.window;
        return window ? { window, title: await this.facts.titleOf(window) } : {};
      } finally {
        await this.#presses.letGo();
        await this.inputs.settled();
        this.#gesture = undefined;
        this.turn.give();
      }
    });
  }

  #interrupt(why: 'person' | 'stop'): void {
    const isPlaying = this.#gesture && !this.#gesture.isOver;
    this.#gesture?.end(why);
    if (isPlaying) void this.#presses.letGo();
  }

  /** The window manager may hold the last click back for a moment, and keys would overtake it. */
  async #clickIsOver(gesture: Gesture): Promise<void> {
    for (let waited = 0; waited < clickEndsMs; waited += 5) {
      if (!((await this.#presses.pointer()).keyMask & anyButton)) return;
      await gesture.pause(5);
    }
  }

  /** On its way the pointer may swing past the edge, where the screen holds it. Where it arrives must be on a screen. */
  async #refuseOutside(...paths: number[][]): Promise<void> {
    const tooMany = paths.some((points) => points.length > 3 * maxPathPoints);
    if (tooMany) throw new Refusal('bad_request', 'This path has too many points.');
    const screens = await askExtension<{ x: number; y: number; width: number; height: number }[]>(
      this.desk,
      'xinerama',
      'QueryScreens',
    );
    for (const points of paths.filter(({ length }) => length >= 3)) {
      const [px = 0, py = 0] = points.slice(-3);
      const isInside = screens.some(
        ({ x, y, width, height }) => px >= x && py >= y && px < x + width && py < y + height,
      );
      if (!isInside) throw new Refusal('bad_request', `The point ${px},${py} lies outside every screen.`);
    }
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

/** Hears each touch of the person's mouse, keys and screen, whatever window it is for. */
class Person {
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
