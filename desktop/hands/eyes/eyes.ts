import { setTimeout as pause } from 'node:timers/promises';
import {
  type ActArgs,
  type Box,
  type ElementState,
  type HandsArgs,
  type HandsGuard,
  type HandsOp,
  type HandsResults,
  handsRefusals,
  isGone,
  type Outcome,
} from '../../../common/desktop/hands.ts';
import { showsOwnPage } from '../../../common/desktop/own-page.ts';
import type { UiNode } from '../../../common/desktop/ui-node.ts';
import { entryOf } from '../../platform/linux/services/bus.ts';
import { Desk } from '../../platform/x11/desk.ts';
import { ownPage, Refusal } from '../refusal.ts';
import { Doorman } from '../screen/doorman.ts';
import { outlineOf } from '../screen/layer.ts';
import { WindowFacts } from '../screen/window-facts.ts';
import { WindowList } from '../screen/window-list.ts';
import { Accessibility, type Ref, toRef } from './accessibility.ts';
import { actOnElement } from './act-on-element.ts';
import { type Described, describedWindow } from './described-window.ts';
import { takePicture } from './picture.ts';
import { type Element, readBasics, readElement } from './read-element.ts';
import { readTree, type TreeLimits } from './read-tree.ts';
import { role } from './roles.ts';

/** A search looks at more than a reader would want to read. */
const searched = { depth: 60, maxNodes: 5000, emptyCells: true };
const deepest = 500;
const checkMs = 50;
/** Until what an action has done can be read, and at most until it has done what was expected. */
const [settledMs, expectedMs] = [250, 2000];

/** Where a click on an element has to land. */
export interface Target {
  at: [x: number, y: number];
  rect: Box;
  window: number;
  rid: string;
}

export type EyesOps = {
  [Op in Exclude<HandsOp, 'ocr'>]?: (args: HandsArgs[Op], since: number) => Promise<HandsResults[Op]>;
};

/** Looks at windows, and operates elements without mouse and keys. */
export class Eyes {
  readonly #windows: WindowList;
  #stops = 0;
  #a11y?: Promise<Accessibility>;

  static async on(display: string, env: NodeJS.ProcessEnv): Promise<Eyes> {
    const facts = await WindowFacts.of(await Desk.connect(display));
    return new Eyes(facts, env);
  }

  private constructor(
    private readonly facts: WindowFacts,
    private readonly env: NodeJS.ProcessEnv,
    private readonly doorman = new Doorman(facts),
  ) {
    this.#windows = new WindowList(facts, doorman);
    this.#accessibility().catch(() => {});
  }

  readonly ops: EyesOps = {
    screens: () => this.#windows.screens(),
    windows: () => this.#windows.list(),
    screenshot: async (args) =>
      takePicture(this.facts, this.#windows, await this.#accessibility().catch(() => undefined), args),
    tree: async ({ hwnd, depth = 12, maxNodes = 400, unseen }) => {
      const window = await this.#window(hwnd);
      const { elements, truncated } = await this.#read(window, { depth, maxNodes, unseen });
      return {
        hwnd: window,
        title: await this.facts.titleOf(window),
        nodes: elements.map(({ node }) => node),
        truncated,
      };
    },
    find: async (wanted) => {
      const window = await this.#window(wanted.hwnd);
      const { elements, truncated } = await this.#read(window, searched);
      const { max = 20 } = wanted;
      const found = elements.filter(({ node }) => isWanted(node, wanted));
      return { hwnd: window, nodes: found.slice(0, max).map(alone), truncated: truncated || found.length > max };
    },
    focused: async () => {
      const window = await this.#window();
      const { elements } = await this.#read(window, searched);
      const focused = elements.filter(({ node }) => node.focused).at(-1);
      return { hwnd: window, nodes: focused ? [alone(focused)] : [] };
    },
    focus_window: async ({ hwnd }) => {
      await this.doorman.admit(await this.facts.outermost(hwnd));
      return { focused: await this.#windows.bringToFront(hwnd) };
    },
    act: (args, since) => this.#act(args, since),
  };

  async look<Op extends keyof EyesOps>(op: Op, args: HandsArgs[Op], guard?: HandsGuard): Promise<HandsResults[Op]> {
    const work = this.ops[op];
    if (!work) throw new Refusal('unavailable', `"${op}" is not available on Linux.`);
    const since = this.#stops;
    await this.doorman.expect(guard);
    return work(args, since);
  }

  /** No element is operated any more that was asked for before. */
  stop(): void {
    this.#stops++;
  }

  /** Where the element lies now, for the hand that goes there. */
  async locate(args: ActArgs, guard?: HandsGuard): Promise<Target> {
    await this.doorman.expect(guard);
    const { element, window } = await this.#element(args);
    const { rect, rid } = element.node;
    if (!rect || element.node.offscreen)
      throw new Refusal('conflict', 'The element is not in sight: scroll to it first.');
    const at: Target['at'] = [Math.round(rect[0] + rect[2] / 2), Math.round(rect[1] + rect[3] / 2)];
    return { at, rect, window, rid };
  }

  /** The element once an action has had its time. */
  async after(rid: string, args: ActArgs): Promise<HandsResults['act']> {
    const { expect, settleMs = expect ? expectedMs : settledMs } = args;
    let outcome: Outcome = {};
    for (const since = performance.now(); ; await pause(checkMs)) {
      const isLate = performance.now() - since >= settleMs;
      if (expect || isLate) outcome = await this.#outcome(rid, args);
      if (isLate || (expect && fulfils(outcome, expect))) break;
    }
    return { ...outcome, foreground: await this.#foreground() };
  }

  async #act(args: ActArgs, since: number): Promise<HandsResults['act']> {
    if (args.action.startsWith('window_')) {
      const window = await this.#window(args.hwnd);
      await this.doorman.admit(await this.facts.outermost(window));
      const front = await this.#windows.front();
      await this.#windows.change(window, args.action);
      if (args.action === 'window_close') await this.#untilClosed(window, front);
      else await pause(args.settleMs ?? settledMs);
      return { exists: await this.#windows.isOpen(window), foreground: await this.#foreground() };
    }
    const { element, window } = await this.#element(args);
    // To find it may have taken a while.
    if (since !== this.#stops) throw new Refusal('cancelled', 'Stopped.');
    await actOnElement(await this.#accessibility(), element, args);
    return this.after(element.node.rid, { ...args, hwnd: window });
  }

  /** Or until it asks something first: then another window is in front, and stays there. */
  async #untilClosed(window: number, front: number): Promise<void> {
    let askedMs = 0;
    for (let waitedMs = 0; waitedMs < expectedMs && askedMs < settledMs; waitedMs += checkMs) {
      await pause(checkMs);
      if (!(await this.#windows.isOpen(window))) return;
      askedMs = (await this.#windows.front()) === front ? 0 : askedMs + checkMs;
    }
  }

  async #element(args: ActArgs): Promise<{ element: Element; window: number }> {
    const a11y = await this.#accessibility();
    const window = await this.#window(args.hwnd);
    const { rid, expectName, expectRole } = args;
    const element = rid ? await this.#ifThere(rid, window) : undefined;
    if (!element) throw new Refusal('not_found', 'The element is gone. Observe again.');
    const { node } = element;
    if ((expectRole && node.role !== expectRole) || (expectName !== undefined && (node.name ?? '') !== expectName)) {
      throw new Refusal('conflict', `The element is now a ${node.role} "${node.name ?? ''}". Observe again.`);
    }
    // A program may describe windows that the screen's server doesn't know as ours.
    await this.doorman.admitPid(await a11y.pidOf(element.ref));
    if (await isInOwnPage(a11y, element.ref)) throw ownPage();
    return { element, window };
  }

  async #byId(rid: string, window: number): Promise<Element> {
    const a11y = await this.#accessibility();
    const described = window ? await this.#described(window) : undefined;
    const element = await readElement(a11y, await readBasics(a11y, refOf(rid)));
    return described ? this.#moved(element, described.offset) : element;
  }

  /** Fails while its program doesn't answer: that tells nothing of the element. */
  #ifThere(rid: string, window: number): Promise<Element | undefined> {
    return this.#byId(rid, window).catch((error) => {
      if (error instanceof Refusal) throw error;
      return undefined;
    });
  }

  async #outcome(rid: string, { hwnd = 0, expectName: name, expectRole: role }: ActArgs): Promise<Outcome> {
    if (hwnd && !(await this.#windows.isOpen(hwnd))) return { exists: false };
    try {
      const element = await this.#ifThere(rid, hwnd);
      if (element && element.node.role !== 'unknown') return { element: alone(element), exists: true };
      if (!hwnd || !name) return { exists: false };
      // Some programs make an element anew for whoever looks.
      const { elements, truncated } = await this.#read(hwnd, searched);
      const again = elements.find(({ node }) => node.name === name && node.role === role);
      if (again) return { element: alone(again), exists: true };
      return truncated ? {} : { exists: false };
    } catch {
      return {};
    }
  }

  async #foreground(): Promise<{ title: string }> {
    return { title: await this.facts.titleOf(await this.#windows.front()) };
  }

  async #read(window: number, limits: TreeLimits) {
    const described = await this.#described(window);
    if (!described) {
      const why = "This window's program doesn't describe it. Use screenshots and the mouse.";
      throw new Refusal(handsRefusals.undescribed, why);
    }
    if (described.isOneOf) {
      const why =
        'Its program has another window of the same name there, and only the one in front can be told: bring this one forward first (focus_window).';
      throw new Refusal('conflict', why);
    }
    const { elements, truncated } = await readTree(await this.#accessibility(), described.roots, limits);
    return { elements: await Promise.all(elements.map((one) => this.#moved(one, described.offset))), truncated };
  }

  async #described(window: number): Promise<Described | undefined> {
    const [a11y, pid, title, { x, y, width, height }, outline, front] = await Promise.all([
      this.#accessibility(),
      this.facts.pidOf(window),
      this.facts.titleOf(window),
      this.#windows.placeOf(window),
      this.facts.outermost(window).then((outermost) => outlineOf(this.facts, outermost)),
      this.#windows.front(),
    ]);
    const isFront = window === front;
    return describedWindow(a11y, { pid, title, place: [x, y, width, height], outline, isFront });
  }

  /** An open menu is a window of its own, and in its right place. */
  async #moved(element: Element, [dx, dy]: [number, number]): Promise<Element> {
    const { rect, role: kind } = element.node;
    if (!rect || (!dx && !dy)) return element;
    if (kind === 'menuitem') {
      const a11y = await this.#accessibility();
      const parent = toRef(await a11y.property(element.ref, 'Accessible', 'Parent').catch(() => undefined));
      const above = await readBasics(a11y, parent).catch(() => undefined);
      if (above && above.role !== role.menuBar) return element;
    }
    return { ...element, node: { ...element.node, rect: [rect[0] + dx, rect[1] + dy, rect[2], rect[3]] } };
  }

  async #window(hwnd?: number): Promise<number> {
    const window = hwnd || (await this.#windows.front());
    if (!window) throw new Refusal('not_found', 'No window is in front.');
    await this.facts.desk.ask('GetGeometry', window).catch(() => {
      throw new Refusal('not_found', `There is no window ${window}. List the windows again.`);
    });
    return window;
  }

  #accessibility(): Promise<Accessibility> {
    this.#a11y ??= Accessibility.open(this.env);
    this.#a11y.catch(() => {
      this.#a11y = undefined;
    });
    return this.#a11y;
  }
}

/** The tab of the page may lie behind another one: then the title of the window is not its own. */
async function isInOwnPage(a11y: Accessibility, ref: Ref): Promise<boolean> {
  let at = ref;
  for (let depth = 0; depth < deepest && at.name === ref.name; depth++) {
    const about = await a11y.properties(at, 'Accessible').catch((error) => {
      // Whose page it is stays open while its program doesn't answer.
      if (error instanceof Refusal) throw error;
    });
    if (!about) return false;
    if (showsOwnPage(String(entryOf(about, 'Name') ?? ''))) return true;
    at = toRef(entryOf(about, 'Parent'));
  }
  return false;
}

function refOf(rid: string): Ref {
  const at = rid.indexOf('/');
  return { name: rid.slice(0, at), path: rid.slice(at) };
}

function alone({ node }: Element): UiNode {
  return { ...node, d: 0, p: -1 };
}

function isWanted(node: UiNode, { name, aid, role }: { name?: string; aid?: string; role?: string }): boolean {
  const isNamed = !name || (node.name ?? '').toLowerCase().includes(name.toLowerCase());
  return isNamed && (!aid || node.aid === aid) && (!role || node.role === role);
}

function fulfils(outcome: Outcome, { gone, value, toggle, expanded, selected }: ElementState): boolean {
  const { element: node } = outcome;
  if (gone !== undefined && gone !== isGone(outcome)) return false;
  if (value !== undefined && String(node?.value ?? '') !== value) return false;
  if (toggle !== undefined && node?.toggle !== toggle) return false;
  if (expanded !== undefined && (node?.expand === 'expanded') !== expanded) return false;
  return selected === undefined || (node?.selected ?? false) === selected;
}
