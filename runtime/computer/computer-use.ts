import type { Sight } from '../../common/desktop/closed-places.ts';
import { type HandsResults, isInputOp, type WindowRecord } from '../../common/desktop/hands.ts';
import type { UiNode } from '../../common/desktop/ui-node.ts';
import { OstrelError, throwBadRequest, throwUnavailable } from '../../common/errors.ts';
import type { MaskedText } from '../../common/portion.ts';
import type { ComputerState, ScreenPicture } from '../../common/records/computer-state.ts';
import { answerWithin } from '../../common/time/answer-within.ts';
import { markHands, wereHandsBusy } from '../../machine/companies/hands-mark.ts';
import { guardedAsync } from '../../machine/log/log.ts';
import type { LeaseOptions } from '../../machine/processes/process-lease.ts';
import type { Services } from '../services.ts';
import { maskText } from '../tools/pipeline/masking.ts';
import { ComputerActivity } from './computer-activity.ts';
import type { ComputerActor } from './computer-actor.ts';
import type { SeenElement } from './elements/element-refs.ts';
import { RefTables } from './elements/ref-tables.ts';
import { nodeLine, renderTree } from './elements/render-tree.ts';
import { HaltedTurns } from './halted-turns.ts';
import type { HelperClient } from './helper/helper-client.ts';
import { HelperRoute, openAppNames } from './helper/helper-route.ts';
import { type Asking, InputDriver } from './input/input-driver.ts';
import { LastShots } from './input/last-shots.ts';
import { coverForAgent } from './pictures/cover-for-agent.ts';
import { readPicture } from './pictures/read-picture.ts';
import type { Screenshot } from './pictures/screenshot.ts';
import { type ShotOptions, takeScreenshot } from './pictures/take-screenshot.ts';
import { InputLease } from './sharing/input-lease.ts';
import { LastLooks } from './sharing/last-looks.ts';
import { ScreenPointers } from './sharing/screen-pointers.ts';
import { WindowMemory } from './sharing/window-memory.ts';
import { readInSight } from './sight/read-in-sight.ts';
import { settledSight } from './sight/sight.ts';
import { systemName } from './system-name.ts';
import { DesktopBroker } from './windows/broker/desktop-broker.ts';
import { SignInAfterRestart } from './windows/sign-in/sign-in-after-restart.ts';

/** Characters of values that a search shows, shared by what it finds. */
const longestFound = 20_000;

const patienceMs = 1000;

/** Elements as lines, each with a ref that holds for this caller. */
interface ElementLines {
  text: string;
  count: number;
  truncated: boolean;
}

/** A look at the screen for an agent. */
interface Looking extends Asking {
  sight: Sight;
}

interface Wanted {
  window?: number;
  name?: string;
  automationId?: string;
  role?: string;
  max?: number;
}

interface ComputerOptions {
  platform?: NodeJS.Platform;
  /** Takes the place of this system's own. */
  helper?: HelperClient;
}

type Needed = Pick<
  Services,
  | ('secrets' | 'supervisor' | 'log' | 'paths' | 'outside' | 'security' | 'host' | 'clock')
  | ('kv' | 'bus' | 'settings' | 'agents' | 'people' | 'pointers' | 'devices' | 'pcs')
  | ('wakes' | 'runs' | 'tasks' | 'chats' | 'db')
>;

/** Sees and operates this PC's screen for agents. The person comes first, and their Stop holds for all of it. */
export class ComputerUse {
  /** To the helper, while the person's Stop lets it. */
  readonly helper: HelperClient;
  /** Every tool call runs inside `activity.run`. */
  readonly activity: ComputerActivity;
  readonly lease: InputLease;
  readonly windowMemory = new WindowMemory();
  readonly looks = new LastLooks();
  readonly halted: HaltedTurns;
  readonly input: InputDriver;
  readonly platform: NodeJS.Platform;
  readonly broker: DesktopBroker;
  /** On Windows alone. */
  readonly signIn?: SignInAfterRestart;
  /** The person records an input that no agent may see. */
  recording = false;
  /** The windows that agents entered stored values into. */
  readonly receivers = new Set<number>();
  readonly #refs = new RefTables();
  readonly #shots = new LastShots();
  readonly #pointers: ScreenPointers;

  constructor(
    private readonly services: Needed,
    private readonly options: ComputerOptions = {},
  ) {
    const { log, settings } = services;
    this.platform = options.platform ?? process.platform;
    const { platform } = this;
    this.broker = new DesktopBroker(services, platform);
    if (platform === 'win32' && !services.outside.env.OSTREL_TEST_DATA) {
      this.signIn = new SignInAfterRestart(services, this.broker);
    }
    const secure = () => this.usesSecureWindowsHelper();
    const spawn = platform === 'win32' ? (program: LeaseOptions) => this.broker.startHelper(program) : undefined;
    const route = new HelperRoute({ services, platform, helper: options.helper, secure, spawn });
    const release = () => guardedAsync(log, 'buttons and keys not let go after Stop', () => letGo(route));
    this.activity = new ComputerActivity(services, () => void release());
    this.halted = new HaltedTurns(services);
    if (this.canControl() && wereHandsBusy(services.paths.data)) void release();
    this.helper = guardedHelper(route, this.activity, services.paths.data);
    this.lease = new InputLease((window) => this.windowMemory.titleOf(window));
    this.#pointers = new ScreenPointers(services);
    this.input = new InputDriver({
      helper: this.helper,
      activity: this.activity,
      lease: this.lease,
      windows: this.windowMemory,
      pointers: this.#pointers,
      shots: this.#shots,
      looks: this.looks,
      checkControl: (what) => this.checkControl(what),
      pace: () => settings.get().pointer?.pace,
    });
  }

  /** The person lets agents go on here. */
  resume(): ComputerState {
    const state = this.activity.resume();
    this.halted.goOn();
    return state;
  }

  /** What no model may read goes out of a text before it is cut. */
  readonly mask = (text: string): MaskedText => maskText(this.services, text);

  /** This PC has a screen that agents can operate. */
  canControl(): boolean {
    const { options, platform, services } = this;
    if (options.helper) return true;
    return platform === 'linux' ? Boolean(services.outside.env.DISPLAY) : ['win32', 'darwin'].includes(platform);
  }

  checkControl(what: string): void {
    if (this.canControl()) return;
    if (this.platform === 'linux')
      throwUnavailable('This PC has no screen to use: Tamsel runs without a desktop here.');
    throwUnavailable(
      `${what} is only available on Windows, Linux and macOS for now (this PC runs ${systemName(this.platform)}). Screenshots work.`,
    );
  }

  /** Windows' lock screen and its own prompts are out of reach. */
  usesSecureWindowsHelper(): boolean {
    if (this.platform !== 'win32') return false;
    try {
      return this.services.security.current().mode !== 'trust';
    } catch {
      return true;
    }
  }

  /** With a caller, `coords: 'screenshot'` of their next input means this picture. Without sight, the person sees all of it. */
  async screenshot({
    caller,
    sight,
    ...options
  }: ShotOptions & (Looking | { sight: 'person'; caller?: undefined })): Promise<Screenshot> {
    if (caller) this.#checkPrivate('screenshots');
    this.checkControl('Taking screenshots');
    const { services, helper, platform, receivers } = this;
    const camera = { services, helper, platform, isSecure: () => this.usesSecureWindowsHelper() };
    const take = (hiding?: Pick<ShotOptions, 'cover' | 'open'>) =>
      takeScreenshot(camera, { ...options, seen: sight !== 'person', ...hiding });
    // On Linux the picture of a window has what its program shows over it, too.
    const window = platform === 'linux' ? undefined : options.window;
    const shot =
      sight === 'person'
        ? await take()
        : await coverForAgent(take, helper, { mask: this.mask, receivers, sight, window, signal: options.signal });
    if (caller) this.#shots.remember(caller, shot);
    return shot;
  }

  async windows({ signal }: Asking = {}): Promise<WindowRecord[]> {
    this.checkControl('Listing windows');
    const windows = await this.helper.call('windows', {}, { signal });
    for (const { hwnd, title } of windows) this.windowMemory.noteTitle(hwnd, title);
    return windows;
  }

  /** Without a window, the one in front. */
  async uiTree({
    window,
    depth = 12,
    maxNodes = 400,
    caller,
    sight,
    signal,
  }: Looking & { window?: number; depth?: number; maxNodes?: number }): Promise<
    ElementLines & { window: { hwnd: number; title: string }; shared?: string }
  > {
    this.checkControl('The UI Automation tree');
    this.#checkPrivate('reading windows (computer.ui_tree)');
    const tree = await this.#inSight({ window, sight, signal }, (hwnd) =>
      this.helper.call('tree', { hwnd, depth, maxNodes }, { signal }),
    );
    const { hwnd = window ?? 0, title, nodes, truncated } = tree;
    this.windowMemory.noteTitle(hwnd, title);
    const shared = this.windowMemory.others(caller, hwnd);
    const lines = renderTree(nodes, hwnd, this.#refs.of(caller), this.mask);
    return { ...lines, truncated, window: { hwnd, title }, ...(shared && { shared }) };
  }

  async find({ caller, max = 20, ...wanted }: Looking & Wanted): Promise<ElementLines> {
    this.checkControl('Finding elements');
    this.#checkPrivate('computer.find');
    const { name, automationId, role, window } = wanted;
    if (!name && !automationId && !role) throwBadRequest('Give a name, automationId or role to search for.');
    const { hwnd = window ?? 0, nodes, truncated } = await this.search({ ...wanted, max: Math.min(100, max) });
    const longest = Math.floor(longestFound / Math.max(1, nodes.length));
    const lines = nodes.map((node) => this.lineOf(node, hwnd, caller, longest));
    return { text: lines.join('\n'), count: lines.length, truncated };
  }

  search({
    window,
    sight,
    signal,
    name,
    automationId: aid,
    role,
    max,
  }: Looking & Wanted): Promise<HandsResults['find']> {
    const wanted = { name, aid, role: role?.toLowerCase(), max };
    return this.#inSight({ window, sight, signal }, (hwnd) =>
      this.helper.call('find', { hwnd, ...wanted }, { signal }),
    );
  }

  /** The element that takes the keys. */
  async focused({ caller, sight, signal }: Looking): Promise<{ text: string; hwnd: number; node: UiNode } | undefined> {
    if (!this.canControl() || this.recording) return undefined;
    const focused = () => this.helper.call('focused', {}, { signal });
    const found = await this.#inSight({ sight, signal }, focused).catch(() => undefined);
    const { hwnd = 0, nodes: [node] = [] } = found ?? {};
    return node && { text: this.lineOf(node, hwnd, caller), hwnd, node };
  }

  /** What the caller saw under this ref. */
  element(ref: string, caller: ComputerActor | undefined): SeenElement | undefined {
    return this.#refs.of(caller).get(ref);
  }

  /** Whether the caller has seen this very element, and not only one that is called the same. */
  hasSeen(element: Pick<SeenElement, 'hwnd' | 'rid'>, caller: ComputerActor | undefined): boolean {
    return this.#refs.of(caller).has(element);
  }

  /** One element, with a ref for the caller. */
  lineOf(node: UiNode, window: number, caller: ComputerActor | undefined, longestValue?: number): string {
    return nodeLine(node, this.#refs.of(caller).refOf(window, node), this.mask, longestValue);
  }

  async focusWindow(window: number, asking: Asking): Promise<{ focused: boolean; shared?: string }> {
    const focus = () => this.input.send('focus_window', { hwnd: window }, { ...asking, window });
    const { focused } = await this.inFront(asking, focus);
    const shared = this.windowMemory.use(asking.caller, window);
    return { focused, ...(shared && { shared }) };
  }

  /** For work that brings a window to the front: it is the caller's turn meanwhile. */
  async inFront<T>(asking: Asking, work: () => Promise<T>): Promise<T> {
    await this.input.checkFree(asking);
    const end = this.lease.begin(asking.caller);
    return work().finally(end);
  }

  /** For an agent: what the others do on this screen; empty when nobody does anything. */
  othersLine(caller: ComputerActor | undefined): string {
    this.input.readPerson();
    return this.#pointers.others(caller);
  }

  /** For the person, also while agents are stopped. `deviceId`: another PC of theirs. */
  async preview({
    deviceId,
    display,
    forAgent = false,
  }: {
    deviceId?: string;
    display?: number;
    forAgent?: boolean;
  }): Promise<ScreenPicture> {
    if (forAgent) {
      this.activity.guard();
      this.#checkPrivate('screenshots');
    }
    const { pcs, devices, clock } = this.services;
    if (deviceId !== undefined && !pcs.isThisPc(deviceId)) {
      // That PC would take it for the person's look.
      if (forAgent) throw new OstrelError('forbidden', 'I look at another PC with computer.screenshot and its device.');
      return readPicture(await devices.call(deviceId, 'computer.preview', { display }), clock.now());
    }
    const { data, mime, width, height, at, closed } = await this.screenshot({
      display,
      maxEdge: 1280,
      quality: 60,
      sight: forAgent ? settledSight(this.services) : 'person',
    });
    return { dataUrl: `data:${mime};base64,${data.toString('base64')}`, width, height, at, ...(closed && { closed }) };
  }

  /** The programs that have a window now, without this app. */
  async openApps(): Promise<string[]> {
    return this.canControl() ? openAppNames(this.helper) : [];
  }

  async dispose(): Promise<void> {
    this.activity.close();
    this.signIn?.stop();
    await this.helper.dispose();
  }

  #inSight<Found extends { nodes: UiNode[] }>(
    { window, sight, signal }: Looking & { window?: number },
    read: (window: number | undefined) => Promise<Found>,
  ): Promise<Found> {
    return readInSight({ window, sight, windows: () => this.windows({ signal }) }, read);
  }

  #checkPrivate(what: string): void {
    if (!this.recording) return;
    const why = `The person is recording a private input on this PC right now, so ${what} must wait until it ends (about a minute at most).`;
    throw new OstrelError('conflict', why);
  }
}

/** Stop holds for every input, whoever sends it. Looking stays open, to the person's own view. */
function guardedHelper(helper: HelperClient, activity: ComputerActivity, dataDir: string): HelperClient {
  let inputs = 0;
  return {
    call: (op, args, options) =>
      isInputOp(op)
        ? activity.input(options?.signal, (signal) => {
            markHands(dataDir, ++inputs > 0);
            return helper.call(op, args, { ...options, signal }).finally(() => markHands(dataDir, --inputs > 0));
          })
        : helper.call(op, args, options),
    running: () => helper.running(),
    dispose: () => helper.dispose(),
  };
}

/** Nothing stays held down: a helper that hangs makes room for one that lets go. */
async function letGo(helper: HelperClient): Promise<void> {
  try {
    await answerWithin(patienceMs, helper.call('release', {}));
  } catch {
    await helper.dispose();
    await helper.call('release', {});
  }
}
