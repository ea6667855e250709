// The websites that the person has open in the app's window. They live in a browser of their own, apart from the app's
// page, and each one is a window nested in the app's.
import type { JsonObject } from '../../common/json.ts';
import type { Rectangle, ShellWindow } from './shell.ts';

/** The DevTools protocol of one page. */
export interface Devtools {
  call(method: string, params?: JsonObject): Promise<JsonObject>;
  on(event: string, listener: (params: JsonObject) => void): () => void;
  /** Of a frame that another process draws, by the session that `Target.attachedToTarget` told of. */
  child(sessionId: string): Devtools;
}

export interface WebTabsOptions {
  /** Where the websites keep sign-ins and all else. */
  profile: string;
  /** Gives the whole path for a file that a tab wants to save, or nothing to refuse it. */
  onDownload(download: WebDownload): string | undefined;
  /**
   * A page has opened another one. It has its opener ("Sign in with …") and is there already; `asked` is what the page
   * wanted: a tab in front, one behind, or a window of its own size.
   */
  onPopUp(tab: WebTab, popUp: { opener: WebTab; url: string; asked: 'front' | 'behind' | 'window' }): void;
  /** Before the page gets a key. True takes it from the page. */
  onKey(tab: WebTab, key: PressedKey): boolean;
  /** The person asks for a menu, and the page has none of its own. Without this they get the browser's. */
  onMenu?(tab: WebTab, place: MenuPlace): void;
  /** The person gave the page another size with the wheel. 1 is its own. */
  onZoom?(tab: WebTab, factor: number): void;
}

/** What lies under the pointer. */
export interface MenuPlace {
  /** From the tab's left and top, in points of the window's page. */
  x: number;
  y: number;
  link?: string;
  /** Text can be pasted there. */
  editable: boolean;
  /** Some text is marked. */
  selected: boolean;
}

export interface PressedKey {
  key: string;
  ctrl: boolean;
  shift: boolean;
  alt: boolean;
  meta: boolean;
  phase: 'down' | 'up';
}

export interface WebDownload {
  /** For a page that opened for nothing but the file, its opener. Missing when that has closed meanwhile. */
  tab?: WebTab;
  /** As the page or its server names it. */
  name: string;
  /** Once it is at the path that was given, or is not. */
  done: Promise<'saved' | 'failed'>;
}

/** A document that a tab is about to load. */
export interface AskedDocument {
  /** The tab's top frame. */
  frame: string;
  /** It is a frame within a page instead. One that may not load stays empty. */
  isInner?: true;
  /** That of the tab which opened this one. */
  opener?: string;
  url: string;
}

export interface WebTabs {
  /** At once; what is asked of the tab waits until its page is there. */
  open(): WebTab;
  /** When their window closes, they go on out of sight, where agents may work in them. This is the next one. */
  moveTo(window: ShellWindow): void;
  /**
   * From now on each document is asked about before a tab loads it: that of a redirect, and the first one of a tab that a
   * page opens, too. A tab that may not load its first one closes. Without `mayLoad`, nothing waits any more.
   */
  holdDocuments(mayLoad?: (document: AskedDocument) => boolean): Promise<void>;
  /** The browser notes by itself which pages were open, with all of their addresses. */
  forgetPast(): Promise<void>;
  /** Ends the browser. */
  close(): Promise<void>;
}

/** Over the window's page, in its points. `cut` of them are left at the top to what lies over the website there. */
export interface WebPlace extends Rectangle {
  cut?: number;
}

export interface WebTabState {
  url: string;
  title: string;
  loading: boolean;
  back: boolean;
  forward: boolean;
  audible: boolean;
  /** It gets what the person types, whenever they are in the window. A closed one did so to its end. */
  focused: boolean;
  /** Over the window, where the person sees it. */
  shown: boolean;
  developerTools: boolean;
  /** Addresses of its icons, the best first. */
  icons: readonly string[];
  /** It was closed, or its page crashed; a crashed one comes back by `load` or `reload`. */
  gone?: 'closed' | 'crashed';
  /** Only the person answers it. */
  signIn?: SignInQuestion;
}

/** A server asks for a name and a password before it shows the page. */
export interface SignInQuestion {
  /** With its port. */
  site: string;
  /** As the server names what lies behind it. */
  realm: string;
  /** What is sent cannot be read on the way. */
  isSecure: boolean;
  /** The last answer was wrong. */
  again: boolean;
}

export interface SignIn {
  username: string;
  password: string;
}

export type WebTabChange = 'state' | 'navigated' | 'load failed' | 'gone';

export interface WebTab {
  readonly state: Readonly<WebTabState>;
  readonly devtools: Devtools;
  /** `navigated` is a new document of the top frame, or a move within it. */
  onChange(listener: (what: WebTabChange) => void): () => void;
  /** Stays on the page that is there where the address is a file to save, or one that may not load. */
  load(address: string): Promise<void>;
  reload(hard?: boolean): void;
  stop(): void;
  /** Waits for its page, which a slow browser may take long to open. */
  opened(): Promise<unknown>;
  /** Lets go of a page that hangs or waits for a sign-in: it could not be left before. */
  free(): Promise<void>;
  /** Answers the server that asks; without a sign-in, it shows what it has for strangers. */
  signIn(given?: SignIn): void;
  /** Back or forward, where there is something. */
  go(by: 1 | -1): void;
  place(at: WebPlace): void;
  /** Out of sight. It goes on painting, at this size, while `paints` is true: agents and other devices look at it. */
  park(paints: boolean, size?: { width: number; height: number }): void;
  focus(): void;
  /** 1 is the page's own size. */
  setZoom(factor: number): void;
  setMuted(muted: boolean): void;
  /** Gives how many there are, and which one is marked, from 1. */
  find(text: string, options: { next?: boolean; forward?: boolean }): Promise<{ matches: number; active: number }>;
  stopFind(): void;
  /** What the person sees of it, as a JPEG. */
  capture(): Promise<{ jpeg: Uint8Array; width: number; height: number }>;
  toggleDeveloperTools(): void;
  /** Closes the page, which may ask the person before. False when they stay. */
  leave(): Promise<boolean>;
  close(): void;
}
