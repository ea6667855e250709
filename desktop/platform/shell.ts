// All that the desktop process asks of the system and of a browser engine. Nothing else here knows either. Whatever a
// system cannot do is missing, and whoever needs it says "not available".
import type { Readable } from 'node:stream';
import type { AppFacts } from '../../common/desktop/host-adapter.ts';
import type { Port } from '../../common/desktop/port.ts';
import type { DesktopServices, MenuEntry } from './services.ts';
import type { WebTabs, WebTabsOptions } from './web-tabs.ts';

export interface Shell {
  readonly platform: NodeJS.Platform;
  /** Set when the browser does not wall websites off from this PC. */
  readonly sandboxOff?: AppFacts['sandboxOff'];
  /** In the main window's partition, whose pages may ask for the app's own addresses. */
  openWindow(options: WindowOptions): Promise<ShellWindow>;
  /** The person's websites, over the window. Missing where nothing can be nested in it. Its browser starts with the first tab. */
  webTabs?(window: ShellWindow, options: WebTabsOptions): WebTabs;
  /** A small window of the app's own over all others. Missing where the desktop allows none. */
  openFloating?(options: FloatingOptions): Promise<FloatingWindow>;
  /** A window over a whole screen that only shows. Missing where clicks don't pass it, or pictures of the screen have it. */
  openOverlay?(options: OverlayOptions): Promise<OverlayWindow>;
  /** Whether a person wants to see the window of the agent's browser with this profile; until then it is held back. */
  wantAgentWindow?(profile: string, wanted: boolean): Promise<void>;
  /** Pages of their own that nobody sees, with memory that ends with them. */
  openWorkshop(options: WorkshopOptions): Promise<Workshop>;
  startRuntime(options: RuntimeOptions): RuntimeChild;
  readonly services: DesktopServices;
  /** Ends every browser process. */
  close(): Promise<void>;
}

export interface PageRequest {
  method: string;
  /** One of the app's own addresses, as `readShellAddress` takes it. */
  url: string;
  headers: Record<string, string>;
  body?: Uint8Array;
}

export interface PageAnswer {
  status: number;
  headers?: Record<string, string>;
  body?: string | Uint8Array | Readable;
}

export type Serve = (request: PageRequest) => Promise<PageAnswer>;

export interface Rectangle {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface WindowOptions {
  title: string;
  bounds?: Rectangle;
  minimum: { width: number; height: number };
  icon: string;
  background: string;
  /** Runs in a world of its own before the page's scripts, and is the page's way to this process. */
  desktopApi: string;
  serve: Serve;
  /** Where a page, or a frame in it, may go. All else is stopped, and handed to `refused`. */
  mayOpen(address: string, frame: 'top' | 'inner'): boolean;
  refused(address: string): void;
  developerTools: boolean;
}

/** It stays until it is destroyed, whatever its close button is pressed for. */
export interface ShellWindow {
  readonly page: ShellPage;
  readonly state: { shown: boolean; focused: boolean; minimized: boolean; maximized: boolean; destroyed: boolean };
  /** Its place when it is not maximized. */
  readonly normalBounds: Rectangle;
  show(): void;
  hide(): void;
  focus(): void;
  move(place: Rectangle): void;
  minimize(): void;
  maximize(): void;
  restore(): void;
  destroy(): void;
  setTitle(title: string): void;
  /** What is seen until the page is there. */
  setBackground(color: string): void;
  /** How the window's own buttons look beside the page's header. */
  setButtons?(look: { symbols: string; height: number }): void;
  /** The person wants it closed. */
  onCloseAsked(listener: () => void): () => void;
  onChange(listener: (what: 'focus' | 'blur' | 'move' | 'resize' | 'destroyed') => void): () => void;
}

export interface ShellPage {
  /** A page that loads anew keeps it. */
  readonly id: number;
  load(address: string): Promise<void>;
  /** A message to the page's desktop API, perhaps with a port, whose other end the page gets. */
  send(channel: string, args: unknown[], port?: Port): void;
  /** From the desktop API of the page's top frame, and from nobody else. */
  onMessage(listener: (channel: string, args: unknown[]) => void): () => void;
  onLoad(listener: (what: 'begun' | 'done') => void): () => void;
  /** The page has crashed. The system's word for why. */
  onGone(listener: (reason: string) => void): () => void;
  /** A PNG. */
  capture(): Promise<Uint8Array>;
  /** Whether it may work more slowly while nobody sees it. Missing where it never does. */
  setThrottled?(throttled: boolean): void;
  /** What the page may record from now on. */
  allowCapture(kinds: readonly ('audio' | 'video')[]): Promise<void>;
  toggleDeveloperTools(): void;
}

export interface FloatingOptions {
  title: string;
  /** One of the app's own addresses. */
  address: string;
  serve: Serve;
  /** The page may open the microphone. */
  records: boolean;
  /** Pixels of the screen for each of the page. */
  scale: number;
}

/** In front of every program, without a frame, and not in the taskbar. Its places are pixels of the screen. */
export interface FloatingWindow {
  readonly bounds: Rectangle;
  /** Its corners are cut off by this radius, at most until it is a circle or a pill. */
  place(at: Rectangle, radius: number): void;
  /** Takes what the person types only with `focus`, or their program would lose it. */
  show(focus: boolean): void;
  hide(): void;
  /** It lets through what lies below, and still takes what the person types. */
  setClear(isClear: boolean): void;
  /** Runs in its page, and gives what comes out. */
  run(expression: string): Promise<unknown>;
  /** Where the person's pointer is. */
  cursor(): Promise<{ x: number; y: number }>;
  /** Beside the pointer, until something is chosen or the person turns to something else. */
  menu(entries: MenuEntry[]): void;
  onGone(listener: () => void): () => void;
  destroy(): void;
}

export interface OverlayOptions {
  /** Of the screen, in its pixels. */
  area: Rectangle;
  scale: number;
  /** A data address. Its page has no ground of its own. */
  address: string;
}

/** It is hidden at first, never takes the focus, and works at full speed all the time. */
export interface OverlayWindow {
  show(): void;
  hide(): void;
  run(expression: string): Promise<unknown>;
  destroy(): void;
}

export interface WorkshopOptions {
  serve: Serve;
  scripts: boolean;
}

export interface Workshop {
  load(address: string): Promise<void>;
  pdf(): Promise<Uint8Array>;
  onGone(listener: () => void): () => void;
  destroy(): void;
}

export interface RuntimeOptions {
  module: string;
  env: NodeJS.ProcessEnv;
  /** Its output, line by line or not. */
  onOutput(text: string): void;
}

export interface RuntimeChild {
  readonly pid?: number;
  post(message: unknown, port?: Port): void;
  onMessage(listener: (message: unknown) => void): void;
  onExit(listener: (code: number | null) => void): void;
  kill(): void;
}
