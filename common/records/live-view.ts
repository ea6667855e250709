/** Where a website goes without an address. */
export const pageMoves = ['back', 'forward', 'reload'] as const;
export type PageMove = (typeof pageMoves)[number];

/** What a viewer holds already, by the stamps it was given. */
export interface HeldView {
  state?: number;
  frame?: number;
}

/** A picture of a tab: a JPEG as base64, and its size in device pixels (0 when nobody said). */
export interface LiveFrame {
  tab: string;
  data: string;
  width: number;
  height: number;
  at: number;
  /** The host whose page it surely shows; missing while the page has only come there. */
  site?: string;
}

/** `parts` counts the pieces of a picture that is too large for one answer; `data` is then the first. */
export interface PulledView<State, Frame extends LiveFrame = LiveFrame> {
  state: State;
  frame?: Frame;
  parts?: number;
}

export interface BrowserTab {
  /** "t1", "t2", … */
  tab: string;
  url: string;
  title: string;
  active: boolean;
}

/** An agent's own browser, as somebody sees it who watches. */
export interface AgentBrowserState {
  agentId: string;
  open: boolean;
  tabs: BrowserTab[];
  /** The active one. */
  tab?: string;
  live: boolean;
  /** Its real window is on the screen. */
  shown?: true;
  /** Why the picture does not move. */
  error?: string;
  /** A person holds it; `waiting` once the agent wanted it meanwhile. */
  takeover?: { since: number; waiting: boolean; by?: BrowserHolder };
  at: number;
}

/** The only one whose clicks and keys reach the page. */
export interface BrowserHolder {
  /** As the PC that has the browser knows them. */
  person: string;
  name: string;
  /** The PC or phone they sit at. */
  device?: string;
  /** One of several pages there, by the word it chose for itself. */
  window?: string;
  /** The only host that they see and use, as it was shown to them. The owner goes anywhere. */
  site?: string;
}

export interface AgentBrowserFrame extends LiveFrame {
  agentId: string;
  /** It was taken while a person held the browser, or may show what stands in secret fields, and is not for agents. */
  held?: true;
}

export interface AgentBrowserEntry {
  agentId: string;
  /** The name of the PC that it is on, when that is another one. */
  pc?: string;
  /** How many. */
  tabs: number;
  url: string;
  title: string;
}

/** A website in the side pane of a PC's own window. */
export interface SideTabState {
  tab: string;
  /** The PC's name. */
  pc: string;
  open: boolean;
  live: boolean;
  url: string;
  title: string;
  back: boolean;
  forward: boolean;
  loading: boolean;
  dialog?: { type: string; message: string };
  /** Changes after each input that leaves a text field with the keyboard. */
  editing?: number;
  /** The last file that the page saved there, or could not. `file` tells it from the one before. */
  saved?: { file: number; name: string; failed?: boolean };
  error?: string;
  at: number;
}
