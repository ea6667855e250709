// What the app's page and the desktop process tell each other of the websites in the window: what they show, and what is
// to become of them. Which tabs there are, and where they stand, the runtime keeps, and every page has it from there
// (`tabs.get`, `tabs.set`). In that layout a website of this window is a remote tab of this PC: its `tab` is the `id` here.

/** A website as the page hears of it. `restored`: it has an address, and loads when somebody looks or works there. */
export interface WebTabRecord {
  id: string;
  space: string;
  url: string;
  title: string;
  loading: boolean;
  back: boolean;
  forward: boolean;
  restored?: true;
  error?: string;
  /** It gets what the person types in the window. */
  focused?: true;
  /** When the person last typed into it. */
  typedAt?: number;
  /** A data address. */
  favicon?: string;
  /** The last one. */
  download?: WebDownloadRecord;
  /** The site that was kept from saving more files by itself; "allow-downloads" lets it. */
  refusedSite?: string;
  audible?: boolean;
  muted?: boolean;
  /** In percent. */
  zoom?: number;
  find?: { matches: number; active: number };
  /** The site wants a name and a password before it shows the page: "sign-in" answers it. */
  signIn?: { site: string; realm: string; isSecure: boolean; again: boolean };
  /** The person points at an element to pin it. */
  picking?: boolean;
  /** An agent's preview, which its next page replaces. */
  transient?: true;
  /** Opened behind the one in front, and not yet looked at. */
  background?: true;
  opener?: { agentId: string; agentName: string; chatId?: string };
}

/** A file that a website saves. */
export interface WebDownloadRecord {
  /** What "reveal" shows it by: its tab may have saved others since, or be closed. */
  file: number;
  name: string;
  state: 'saving' | 'saved' | 'failed';
  /** There alone, and not in the person's Downloads. */
  inWorkspace?: boolean;
}

interface Bounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

export type WebTabCommand =
  | { action: 'list' }
  | { action: 'reopen'; space: string }
  /** Shows a download in its folder. */
  | { action: 'reveal'; file: number }
  | { action: 'open'; id: string; url: string; space?: string }
  /**
   * `cut`: so much of the website's top is left to a notice that lies there. `writing`: the person is in a field of the app's
   * page, which keeps the keyboard.
   */
  | { action: 'show'; id: string; bounds: Bounds & { cut?: number }; writing?: boolean }
  | { action: 'zoom'; id: string; step: 1 | -1 | 0 }
  | { action: 'find'; id: string; text: string; next?: boolean; forward?: boolean }
  | { action: 'pick'; id: string; on: boolean }
  /** Types a login of the catalog (`secrets.fillChoices`) into the page of that site. Fails with a text for the person. */
  | { action: 'fill'; id: string; login: string; url: string }
  /** Without a login, the site shows what it has for strangers. */
  | { action: 'sign-in'; id: string; login?: { username: string; password: string } }
  | { [Action in SimpleWebTabAction]: { action: Action; id: string } }[SimpleWebTabAction];

export type SimpleWebTabAction =
  | 'hide'
  | 'keep'
  | 'allow-downloads'
  | 'close'
  /** Closes it too, unless the site asks the person first and they stay: then it is still in the list. */
  | 'leave'
  | 'back'
  | 'forward'
  | 'reload'
  | 'hard-reload'
  | 'stop'
  | 'focus'
  | 'find-stop'
  | 'mute'
  | 'copy'
  | 'paste'
  | 'devtools';

export interface HistoryEntry {
  url: string;
  title: string;
  /** The last visit. */
  at: number;
  visits: number;
}

/** An element of a page that the person pointed at. */
export interface PickedElement {
  selector: string;
  tag: string;
  role?: string;
  name?: string;
  text?: string;
  box: Bounds;
  at?: { x: number; y: number };
  edge?: 'top' | 'right' | 'bottom' | 'left';
  styles: Record<string, string>;
  source?: string;
  parents?: string[];
}

/** Where the person asks for a menu, from the tab's left and top, and what is there. */
export interface WebTabSpot {
  x: number;
  y: number;
  link?: string;
  /** Text can be pasted there. */
  editable: boolean;
  /** Some text is marked. */
  selected: boolean;
}

/**
 * A key of the pane that was pressed in a website, a picked element ("pick"), a page for the chat ("send-page"), the wish
 * for a menu ("menu", with its `spot`) or for a login ("fill-login"), or for a new tab where there are too many ("full").
 */
export interface WebTabKey {
  id: string;
  action: string;
  url?: string;
  spot?: WebTabSpot;
  pick?: PickedElement & { tab: string; url: string };
}

export interface WebTabPicture {
  id: string;
  url: string;
  host: string;
  /** A JPEG. */
  dataUrl: string;
  width: number;
  height: number;
}

type Listen<Value> = (listener: (value: Value) => void) => () => void;

/** The browser of the side pane, for the app's page. */
export interface WorkspaceBrowserApi {
  command(command: WebTabCommand): Promise<WebTabRecord[]>;
  onChanged: Listen<WebTabRecord[]>;
  /** Each download as it ends, whatever has become of its tab. */
  onDownload: Listen<WebDownloadRecord>;
  capture(id: string): Promise<WebTabPicture>;
  history(request: { query: string; limit: number } | { clear: true }): Promise<HistoryEntry[]>;
  onKey: Listen<WebTabKey>;
}

export const bubbleGestures = ['pull', 'move', 'drop', 'park', 'press'] as const;
export type BubbleGesture = (typeof bubbleGestures)[number];

export interface BubbleState {
  available: boolean;
  /** It is over the desktop, and not at home in the window. */
  out: boolean;
  wayland?: true;
}
