import type { UiNode } from './ui-node.ts';

// What the runtime and the program that sees and operates the screen say to each other, one JSON object a line.

export const handsProtocol = 4;

/** Left, top, width and height, in points of the screen. */
export type Box = [x: number, y: number, width: number, height: number];

export type HandsButton = 'left' | 'right' | 'middle';

/** A window as its program describes it; without `nodes`, when it does not. */
export interface SeenWindow {
  hwnd: number;
  /** Of the program; empty for one that nobody knows. */
  process: string;
  /** It belongs to this app. */
  app?: boolean;
  /** A menu, a notice or the like, which no window manager lists. Told on Linux. */
  isLoose?: boolean;
  rect: Box;
  /** With its frame. Told on Linux. */
  outline?: Box;
  nodes?: UiNode[];
  /** Where it lies over the windows below. Told on Linux. */
  hides?: Box[];
}

export interface ScreenRecord {
  index: number;
  x: number;
  y: number;
  width: number;
  height: number;
  primary?: boolean;
}

export interface WindowRecord {
  hwnd: number;
  title: string;
  /** Of the program. */
  process: string;
  pid: number;
  rect?: Box;
  minimized?: boolean;
  foreground?: boolean;
  /** It belongs to this app. */
  app?: boolean;
}

/** What a picture shows. Nothing named: the first screen. */
export interface PictureOf {
  screen?: number | 'all';
  hwnd?: number;
  region?: { x: number; y: number; width: number; height: number };
}

/** Times are milliseconds. Paths are flat lists of x, y and t, of at most `maxPathPoints` points. */
export interface PathArgs {
  steps: number[];
  end: 'none' | 'click' | 'drag' | 'wheel';
  /** Where the pointer was when this was planned. */
  from?: [x: number, y: number];
  button?: HandsButton;
  count?: number;
  pressMs?: number;
  dwellMs?: number;
  gapMs?: number;
  /** Of a drag, while the button is held: `t` counts from the press. */
  drag?: number[];
  downMs?: number;
  settleMs?: number;
  /** Every press must land in this window. */
  target?: number;
  dx?: number;
  dy?: number;
  /** A flat list of t, 0 and notches. */
  wheel?: number[];
}

export const elementActions = [
  'invoke',
  'set_value',
  'toggle',
  'expand',
  'collapse',
  'select',
  'scroll_into_view',
  'scroll',
  'focus',
  'click',
  'double_click',
  'right_click',
  'window_close',
  'window_minimize',
  'window_maximize',
  'window_restore',
] as const;

export type ElementAction = (typeof elementActions)[number];

export interface ElementState {
  value?: string;
  toggle?: 'on' | 'off';
  expanded?: boolean;
  selected?: boolean;
  gone?: boolean;
}

/** What has become of an element or, without one, of a window. What its program does not tell stays open: an agent believes this. */
export interface Outcome {
  element?: UiNode;
  /** Absent while its program does not tell. */
  exists?: boolean;
}

/** Whether nobody sees it any more, as far as that is known: a closed dialog may keep its buttons. */
export function isGone({ element, exists }: Outcome): boolean | undefined {
  return element?.offscreen || (exists === undefined ? undefined : !exists);
}

export interface ActArgs {
  hwnd?: number;
  /** An element that was seen before. */
  rid?: string;
  expectName?: string;
  expectRole?: string;
  action: ElementAction;
  value?: string | number;
  settleMs?: number;
  /** Waited for, up to `settleMs`. */
  expect?: ElementState;
  /** How a click travels there. */
  path?: PathArgs;
}

type Nothing = Record<string, never>;

export interface HandsArgs {
  screens: Nothing;
  windows: Nothing;
  /** Without a format, it is a PNG. `cover`: places that become black beside the fields for secrets. `open`: only windows of these programs show, and none of ours. Heard on Linux. */
  screenshot: PictureOf & {
    maxEdge?: number;
    quality?: number;
    format?: 'jpeg';
    secretLabel?: string;
    seen?: boolean;
    cover?: Box[];
    open?: string[];
  };
  ocr: PictureOf;
  /** `unseen`: what is scrolled away or stands behind another tab, too. */
  tree: { hwnd?: number; depth?: number; maxNodes?: number; unseen?: boolean };
  find: { hwnd?: number; name?: string; aid?: string; role?: string; max?: number };
  focused: Nothing;
  cursor: Nothing;
  presence: Nothing;
  release: Nothing;
  focus_window: { hwnd: number };
  act: ActArgs;
  click: { x: number; y: number; button?: HandsButton; count?: number; target?: number };
  move: { x: number; y: number };
  scroll: { dx: number; dy: number; x?: number; y?: number };
  path: PathArgs;
  /** `target`: the window that has to have the keyboard. */
  type: { text: string; target?: number };
  /** Codes of Windows' virtual keys, modifiers first. */
  key: { vks: number[]; repeat?: number; target?: number };
}

/** Which window took the input. */
export interface InputReached {
  window?: number;
  title?: string;
}

export interface Presence {
  /** Since the last input of any kind; on Linux, since the person's. */
  idleMs?: number;
  /** Since the person last pressed a button or a key; moving the mouse doesn't count. Told on Linux. */
  pressedMs?: number;
  /** Since this program's own last input. Not told on Linux, where `idleMs` leaves it out. */
  injectedAgoMs?: number;
  /** The desktop doesn't tell. */
  idleUnknown?: boolean;
}

export interface HandsResults {
  screens: ScreenRecord[];
  windows: WindowRecord[];
  screenshot: {
    /** In base64. */
    data: string;
    mime: 'image/jpeg' | 'image/png';
    width: number;
    height: number;
    /** The point of the screen in the picture's corner. */
    x: number;
    y: number;
    /** How many points of the screen lie side by side in it. */
    srcWidth?: number;
    /** The window lies behind another or off the screen, and the picture shows all of it. */
    covered?: boolean;
    /** Another window lies over a part of it, which is black where that is another program's. */
    overlaid?: boolean;
    /** What was to be covered is black. */
    isCovered?: boolean;
    /** What lay on the screen all the time that the picture took, when it was asked for. Told on Linux. */
    seen?: SeenWindow[];
  };
  ocr: { lines: { text: string; rect: Box }[] };
  tree: { hwnd?: number; title: string; nodes: UiNode[]; truncated: boolean };
  find: { hwnd?: number; nodes: UiNode[]; truncated: boolean };
  focused: { hwnd?: number; nodes: UiNode[] };
  cursor: Presence & { x?: number; y?: number; window?: string };
  presence: Presence;
  release: undefined;
  focus_window: { focused: boolean };
  act: Outcome & { at?: [x: number, y: number]; foreground?: { title: string } };
  click: InputReached;
  move: InputReached;
  scroll: InputReached;
  path: InputReached;
  type: undefined;
  key: undefined;
}

export type HandsOp = keyof HandsArgs;

/** It moves the pointer, presses keys or changes the focus. The others only look. */
const isInput: Readonly<Record<HandsOp, boolean>> = {
  screens: false,
  windows: false,
  screenshot: false,
  ocr: false,
  tree: false,
  find: false,
  focused: false,
  cursor: false,
  presence: false,
  release: false,
  focus_window: true,
  act: true,
  click: true,
  move: true,
  scroll: true,
  path: true,
  type: true,
  key: true,
};

export function isInputOp(op: HandsOp): boolean {
  return isInput[op];
}

export const maxPathPoints = 600;

/** Whose last touch is younger uses the PC. */
export const personActiveMs = 2000;

/** Refusals that the runtime makes something of. Any other code is one of its own, or "internal". */
export const handsRefusals = {
  protectedDesktop: 'protected_desktop',
  personActive: 'person_active',
  covered: 'covered',
  appBlocked: 'app_blocked',
  /** The window's program does not say what stands in it. One that has just opened may do so in a moment. */
  undescribed: 'undescribed',
} as const;

/** How the program says no. */
export interface HandsRefusal {
  code: string;
  message: string;
  /** How far a scroll had come, in notches, when the person took over. */
  wheel?: { turned: number; planned: number };
}

/** What no input may reach; comes with every request. */
export interface HandsGuard {
  /** Processes of this app. */
  appPids: number[];
  /** Only these programs may get any. Null: all may. */
  apps: string[] | null;
}
