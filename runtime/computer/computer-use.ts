import type {
  Box,
  HandsArgs,
  HandsButton,
  HandsOp,
  HandsResults,
  PathArgs,
  ScreenRecord,
  WindowRecord,
} from '../../common/desktop/hands.ts';
import type { UiNode } from '../../common/desktop/ui-node.ts';
import type { MotionStyle, Point, TimedPoint } from '../../common/pointer/timed-point.ts';
import type { ComputerActor } from './computer-actor.ts';
import type { HelperClient } from './helper/helper-client.ts';

/** Who asks. Without a caller it is no agent: the person's own view. */
export interface Asking {
  caller?: ComputerActor;
  signal?: AbortSignal;
}

export interface Screenshot {
  data: Uint8Array;
  mime: 'image/jpeg' | 'image/png';
  width: number;
  height: number;
  /** The point of the screen in the picture's corner. */
  origin: Point;
  /** Points of the screen for each pixel of the picture. */
  scale: number;
  at: number;
  /** The window lies behind another or off the screen. */
  covered?: boolean;
  ocr?: { text: string; rect: Box }[];
  /** When there are several; `shown` is the one in the picture. */
  screens?: ScreenRecord[];
  shown?: number | 'all';
}

export interface ScreenshotOptions extends Asking {
  display?: number | 'all';
  window?: number;
  region?: { x: number; y: number; width: number; height: number };
  ocr?: boolean;
  maxEdge?: number;
}

/** Elements as lines, each with a ref that holds for this caller. */
export interface ElementLines {
  text: string;
  count: number;
  truncated: boolean;
}

export interface SeenElement {
  hwnd: number;
  rid: string;
  name: string;
  role: string;
  rect?: Box;
  patterns?: string[];
}

/** Where: "screenshot" takes pixels of the caller's last picture. */
export interface AtPoint extends Asking {
  x: number;
  y: number;
  coords?: 'screen' | 'screenshot';
  motion?: MotionStyle;
}

/** The point of the screen, the window that took the input, and who else worked in that window just now. */
export interface Reached extends Point {
  window?: number;
  shared?: string;
}

/** Sees and operates this PC's screen for agents. The person comes first, and their Stop holds for all of it. */
export declare class ComputerUse {
  /** On the way to the helper: counted, and refused while stopped. */
  readonly helper: HelperClient;
  /** What runs now, for the person to see, and their Stop. Every tool call runs inside `activity.run`. */
  readonly activity: {
    run<T>(
      meta: { agent: string; agentId: string; fromDevice?: string; summary: string; signal?: AbortSignal },
      work: (signal: AbortSignal) => Promise<T>,
    ): Promise<T>;
  };
  /** One agent at a time has the mouse and the keyboard. */
  readonly lease: { check(caller?: ComputerActor): void; begin(caller?: ComputerActor, window?: number): () => void };
  readonly seenWindows: {
    /** Says who else worked there just now, and notes that this caller does. */
    use(caller: ComputerActor | undefined, window: number | undefined): string;
  };
  readonly input: InputDriver;

  canControl(): boolean;
  /** Windows' protected desktop is closed to it. */
  usesSecureWindowsHelper(): boolean;

  screenshot(options?: ScreenshotOptions): Promise<Screenshot>;
  screens(asking?: Asking): Promise<ScreenRecord[]>;
  windows(asking?: Asking): Promise<WindowRecord[]>;
  uiTree(
    options: Asking & { window?: number; depth?: number; maxNodes?: number },
  ): Promise<ElementLines & { window: { hwnd: number; title: string }; shared?: string }>;
  find(
    options: Asking & { window?: number; name?: string; automationId?: string; role?: string; max?: number },
  ): Promise<ElementLines>;
  focused(asking: Asking): Promise<{ text: string; hwnd: number } | undefined>;

  /** What the caller saw under this ref. */
  element(ref: string, caller?: ComputerActor): SeenElement | undefined;
  /** The line of an element, with a ref for the caller. */
  lineOf(node: UiNode, window: number, caller?: ComputerActor): string;

  focusWindow(window: number, asking: Asking): Promise<{ focused: boolean; shared?: string }>;
  /** Does work that brings a window to the front, while the caller has the mouse and the keyboard. */
  inFront<T>(asking: Asking, work: () => Promise<T>): Promise<T>;

  /** What the others do on this screen; empty when nobody does anything. */
  othersLine(caller: ComputerActor | undefined): string;
}

/** Agents' way to the mouse and the keyboard: not while it is stopped, another agent's turn, or the person is at it. */
export declare class InputDriver {
  click(at: AtPoint & { button?: HandsButton; count?: number; targetSize?: number }): Promise<Reached>;
  move(at: AtPoint): Promise<Reached>;
  drag(
    options: Omit<AtPoint, 'x' | 'y'> & { from: Point; to: Point; button?: HandsButton; durationMs?: number },
  ): Promise<Reached>;
  /** Without a point the wheel turns where the pointer is. */
  scroll(options: Omit<AtPoint, 'x' | 'y'> & { at?: Point; dx?: number; dy?: number }): Promise<Reached | undefined>;
  type(text: string, asking: Asking): Promise<void>;
  /** "ctrl+s" */
  key(keys: string, asking: Asking & { repeat?: number }): Promise<void>;

  /** For an element action that takes the mouse: fails when another agent or the person has it. */
  checkFree(caller?: ComputerActor): Promise<void>;
  /** For an element action: sends it while the caller has the mouse, and says whose touch ended it. */
  send<Op extends HandsOp>(
    op: Op,
    args: HandsArgs[Op],
    options: Asking & { inputMs?: number; window?: number },
  ): Promise<HandsResults[Op]>;
  /** The pointer's way to the middle of an element and the click there. */
  planElementClick(
    rect: Box,
    options: { motion?: MotionStyle; button?: HandsButton; count?: number },
  ): Promise<{ args: PathArgs; path: TimedPoint[]; ms: number }>;
  /** Shows the others where the agent clicks. */
  showClick(caller: ComputerActor | undefined, at: Point, path?: TimedPoint[]): void;
}
