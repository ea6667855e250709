import type {
  Box,
  HandsArgs,
  HandsButton,
  HandsOp,
  HandsResults,
  InputReached,
  Presence,
} from '../../../common/desktop/hands.ts';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { asObject } from '../../../common/json.ts';
import { motionKind } from '../../../common/pointer/plan-motion.ts';
import type { MotionStyle, Point, TimedPoint } from '../../../common/pointer/timed-point.ts';
import type { ComputerActivity } from '../computer-activity.ts';
import type { ComputerActor } from '../computer-actor.ts';
import type { HelperClient } from '../helper/helper-client.ts';
import type { InputLease } from '../sharing/input-lease.ts';
import type { LastLooks } from '../sharing/last-looks.ts';
import { checkPersonRests, personBusyError, whyNotFree } from '../sharing/not-free.ts';
import type { ScreenPointers } from '../sharing/screen-pointers.ts';
import type { WindowMemory } from '../sharing/window-memory.ts';
import { clickPlan, dragPlan, type InputPlan, type Motion, movePlan, scrollPlan } from './input-plans.ts';
import { parseKeys } from './key-codes.ts';
import type { LastShots } from './last-shots.ts';

/** Who asks. Without a caller it is no agent. */
export interface Asking {
  caller?: ComputerActor;
  signal?: AbortSignal;
}

export interface Pointing extends Asking {
  /** "screenshot": pixels of the caller's last picture. */
  coords?: 'screen' | 'screenshot';
  motion?: MotionStyle;
}

/** The point of the screen, the window that took the input, and who else worked in it just now. */
export interface Reached extends Point {
  window?: number;
  shared?: string;
}

interface DriverParts {
  helper: HelperClient;
  activity: ComputerActivity;
  lease: InputLease;
  windows: WindowMemory;
  pointers: ScreenPointers;
  shots: LastShots;
  looks: LastLooks;
  checkControl(what: string): void;
  /** The person's `pointer.pace`. */
  pace(): number | undefined;
}

const mostNotches = 50;
const mostText = 5000;
const typingMs = 30;
const recentMs = 300_000;

/** Agents' only way to mouse and keyboard: not while it is stopped, another agent's turn, or the person is at them. */
export class InputDriver {
  constructor(private readonly parts: DriverParts) {}

  click({
    button = 'left',
    count = 1,
    targetSize,
    target,
    ...at
  }: Pointing &
    Point & {
      button?: HandsButton;
      count?: number;
      targetSize?: number;
      /** The window that gets the press, or nothing does. */
      target: number | undefined;
    }): Promise<Reached> {
    const press = { button, count: Math.min(3, Math.max(1, Math.round(count))), ...(target && { target }) };
    return this.#travel(at, 'click', press, (to, motion) => {
      const { args, ...way } = clickPlan(to, { ...motion, ...press, targetSize });
      return { ...way, args: { ...args, ...(target && { target }) } };
    });
  }

  move(at: Pointing & Point): Promise<Reached> {
    return this.#travel(at, 'move', {}, movePlan);
  }

  /** In notches; down and right are positive. Without a point the wheel turns where the pointer is. */
  async scroll({
    at,
    dx = 0,
    dy = 0,
    ...asking
  }: Pointing & { at?: Point; dx?: number; dy?: number }): Promise<Reached | undefined> {
    const turn = { dx: Math.round(dx), dy: Math.round(dy) };
    const most = Math.max(Math.abs(turn.dx), Math.abs(turn.dy));
    if (!(most > 0)) throwBadRequest('Scroll by at least one step (dy > 0 scrolls down).');
    if (most > mostNotches) throwBadRequest('Scroll at most 50 steps at once, then re-observe.');
    if (at) {
      return this.#travel({ ...asking, ...at }, 'scroll', turn, (to, motion) => scrollPlan(to, { ...motion, ...turn }));
    }
    motionKind(asking.motion);
    await this.checkFree(asking);
    await this.send('scroll', turn, asking);
    return undefined;
  }

  async drag({
    from,
    to,
    button = 'left',
    durationMs,
    target,
    ...asking
  }: Pointing & {
    from: Point;
    to: Point;
    button?: HandsButton;
    durationMs?: number;
    /** The window where it begins. */
    target: number | undefined;
  }): Promise<Reached & { from: Point }> {
    const style = motionKind(asking.motion);
    const [start, end] = [this.toScreen({ ...asking, ...from }), this.toScreen({ ...asking, ...to })];
    await this.checkFree(asking);
    const motion = await this.#motion(style);
    const { args, ...way } = dragPlan(start, end, { ...motion, button, durationMs });
    const plan = { ...way, args: { ...args, ...(target && { target }) } };
    const reached = await this.#play(plan, end, 'drag', asking);
    return { ...reached, from: start };
  }

  /** `target`: the window that has to have the keyboard. */
  async type(text: string, { target, ...asking }: Asking & { target: number | undefined }): Promise<void> {
    if (!text) throwBadRequest('Nothing to type.');
    if (text.length > mostText) {
      throwBadRequest('Type at most 5000 characters at once (set long text with computer.act set_value).');
    }
    await this.checkFree(asking);
    await this.send('type', { text, ...(target && { target }) }, { ...asking, inputMs: text.length * typingMs });
  }

  /** "ctrl+s" */
  async key(
    keys: string,
    { repeat = 1, target, ...asking }: Asking & { repeat?: number; target: number | undefined },
  ): Promise<void> {
    const vks = parseKeys(keys);
    await this.checkFree(asking);
    const rounds = Math.min(50, Math.max(1, Math.round(repeat)));
    await this.send('key', { vks, repeat: rounds, ...(target && { target }) }, asking);
  }

  /** Before anything that takes the mouse, the keyboard or the focus. */
  async checkFree({ caller, signal }: Asking): Promise<Presence> {
    const { checkControl, activity, lease, helper } = this.parts;
    checkControl('Mouse and keyboard control');
    signal?.throwIfAborted();
    activity.guard();
    lease.check(caller);
    try {
      const presence = await helper.call('presence', {}, { signal });
      checkPersonRests(presence);
      return presence;
    } catch (error) {
      if (whyNotFree(error)) this.#showPerson();
      throw error;
    }
  }

  /** Before keys and presses that go wherever the caller last saw something. */
  async checkSeen(asking: Asking & { caller: ComputerActor }): Promise<void> {
    const { pressedMs = Infinity } = await this.checkFree(asking);
    this.parts.looks.check(asking.caller, pressedMs);
  }

  /** While the caller has the mouse and the keyboard. `inputMs`: how long it is planned to take. */
  async send<Op extends HandsOp>(
    op: Op,
    args: HandsArgs[Op],
    { caller, window, ...options }: Asking & { inputMs?: number; window?: number },
  ): Promise<HandsResults[Op]> {
    const end = this.parts.lease.begin(caller, window);
    try {
      return await this.parts.helper.call(op, args, options);
    } catch (error) {
      throw this.#ofPerson(error);
    } finally {
      end();
    }
  }

  /** The pointer's way to the middle of an element, and the click there. */
  async planElementClick(
    [x, y, width, height]: Box,
    { motion, button = 'left', count = 1 }: { motion?: MotionStyle; button?: HandsButton; count?: number },
  ): Promise<InputPlan & { at: Point }> {
    const at = { x: Math.round(x + width / 2), y: Math.round(y + height / 2) };
    const targetSize = Math.max(4, Math.min(width, height));
    return { at, ...clickPlan(at, { ...(await this.#motion(motionKind(motion))), button, count, targetSize }) };
  }

  /** The others see where an agent is about to click. */
  showClick(caller: ComputerActor | undefined, at: Point, path?: TimedPoint[]): void {
    this.parts.pointers.agent(caller, at, 'click', path);
  }

  /** Shows the person's pointer to the agents, when the helper is up and has nothing else to do. */
  readPerson(): void {
    if (this.parts.helper.running()) this.#showPerson();
  }

  async #travel<Op extends 'click' | 'move' | 'scroll'>(
    at: Pointing & Point,
    op: Op,
    args: Omit<HandsArgs[Op], 'x' | 'y'>,
    plan: (to: Point, motion: Motion) => InputPlan,
  ): Promise<Reached> {
    const style = motionKind(at.motion);
    const to = this.toScreen(at);
    await this.checkFree(at);
    if (style !== 'instant') return this.#play(plan(to, await this.#motion(style)), to, op, at);
    const reached = (await this.send(op, { ...args, ...to } as HandsArgs[Op], at)) as InputReached;
    this.parts.pointers.agent(at.caller, to, op);
    return this.#noteReached(to, reached, at.caller);
  }

  /** The others see where the agent goes before its pointer moves. */
  async #play({ args, path, ms }: InputPlan, to: Point, action: string, asking: Asking): Promise<Reached> {
    this.parts.pointers.agent(asking.caller, to, action, path);
    return this.#noteReached(to, await this.send('path', args, { ...asking, inputMs: ms }), asking.caller);
  }

  #noteReached({ x, y }: Point, { window, title }: InputReached, caller: ComputerActor | undefined): Reached {
    const { lease, windows } = this.parts;
    windows.noteTitle(window, title);
    lease.noteWindow(caller, window);
    const shared = windows.use(caller, window);
    return { x, y, ...(window && { window }), ...(shared && { shared }) };
  }

  /** The point of the screen that an agent names. */
  toScreen({ x, y, coords, caller }: Pointing & Point): Point {
    if (!Number.isFinite(x) || !Number.isFinite(y)) throwBadRequest('Give x and y as numbers.');
    return coords === 'screenshot' ? this.parts.shots.toScreen({ x, y }, caller) : { x, y };
  }

  async #motion(style: MotionStyle): Promise<Motion> {
    const cursor = style === 'instant' ? undefined : await this.#cursor();
    return { style, pace: this.parts.pace(), cursor };
  }

  /** Without it a plan begins at its target. */
  async #cursor(): Promise<Point | undefined> {
    const seen = await this.parts.helper.call('cursor', {}).catch(() => undefined);
    const { x, y, idleMs = Infinity, injectedAgoMs = Infinity } = seen ?? {};
    if (seen && idleMs < recentMs && idleMs < injectedAgoMs) this.parts.pointers.person(seen);
    return x === undefined || y === undefined ? undefined : { x, y };
  }

  #showPerson(): void {
    void this.#cursor();
  }

  /** The helper found the person's touch on its way. */
  #ofPerson(error: unknown): unknown {
    if (!(error instanceof OstrelError) || error.details?.humanActive !== true) return error;
    this.#showPerson();
    const { turned, planned } = asObject(error.details.wheel);
    const isScroll = typeof turned === 'number' && typeof planned === 'number';
    return personBusyError(isScroll ? { turned, planned } : undefined);
  }
}
