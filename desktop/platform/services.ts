// What the desktop around the app offers. On another system, or with a program missing, a member is not there.
import type { HostMemory, PowerEvent } from '../../common/desktop/host-adapter.ts';
import type { Rectangle } from './shell.ts';

export interface DesktopServices {
  opener: Opener;
  dialogs: Dialogs;
  power: Power;
  clipboard: { write(text: string): Promise<void> };
  beep(): void;
  /** Seconds since the person last used keyboard or mouse. */
  idleSeconds?(): Promise<number>;
  memory?: HostMemory['info'];
  keyring?: Keyring;
  notices?: Notices;
  tray?: Tray;
  shortcuts?: Shortcuts;
  screens?: Screens;
  /** The screen has ended, and with it the person's session. */
  onScreenGone?(listener: () => void): void;
  badge?: { set(count: number): void };
  theme?: Theme;
  /** Windows: what the app's button in the taskbar lists. */
  jumpList?: JumpList;
  /** macOS: the menu of the app's icon in the dock. */
  dock?: { setMenu(entries: MenuEntry[]): void };
  /** macOS: the app among what opens at sign-in. */
  loginItem?: LoginItem;
  /** For a path that is to be gone, but not for good. */
  trash?(path: string): Promise<void>;
}

export interface Opener {
  /** In the person's browser or mail program. */
  link(address: string): Promise<void>;
  /** With `reveal`, in the file manager. */
  path(path: string, reveal?: boolean): Promise<void>;
}

export interface Dialogs {
  /**
   * The number of the chosen button. `cancel` is the answer when they close the dialog, when `signal` does, and when nobody
   * can be asked, unless `unasked` is another one for that.
   */
  ask(question: {
    title: string;
    message: string;
    detail?: string;
    buttons: string[];
    cancel: number;
    unasked?: number;
    signal?: AbortSignal;
  }): Promise<number>;
  /** Nothing when it is cancelled. */
  choose(what: { kind: 'files' | 'images' | 'folder'; title?: string; many?: boolean }): Promise<string[]>;
}

export interface Power {
  onEvent(listener: (event: PowerEvent | 'suspend' | 'lock' | 'ac' | 'battery' | 'shutdown') => void): () => void;
  /** Keeps the PC from sleeping until the returned function is called. Its screen may go dark. */
  keepAwake?(reason: string): () => void;
}

/** The system's own store for passwords. */
export interface Keyring {
  /** Why nothing can be kept safely here now; nothing when it can. */
  problem(): Promise<string | undefined>;
  encrypt(text: string): Promise<Uint8Array>;
  decrypt(sealed: Uint8Array): Promise<string>;
}

export interface Notices {
  /** `done` hears once: a click, or that it has gone otherwise. */
  show(notice: { title: string; body: string; silent: boolean }, done: (clicked: boolean) => void): { close(): void };
}

export type MenuEntry =
  'line' | { label: string; run?: () => void; checked?: boolean; shortcut?: string; entries?: MenuEntry[] };

export interface Tray {
  show(icon: string, onClick: () => void): void;
  setText(text: string): void;
  setMenu(entries: MenuEntry[]): void;
  hide(): void;
  /** A desktop without a place for it shows none, and then nothing says that the app still runs. */
  isSeen(): Promise<boolean>;
}

export interface Shortcuts {
  /** False when another program holds these keys. `keys` such as "Control+Alt+Shift+X". */
  register(keys: string, run: () => void): Promise<boolean>;
  release(keys: string): void;
}

export interface Screen {
  id: number;
  /** In device pixels. */
  area: Rectangle;
  /** Without panels and docks. */
  workArea: Rectangle;
  scale: number;
  primary: boolean;
}

export interface Picture {
  /** 4 bytes a pixel: red, green, blue, and one that counts for nothing. */
  pixels: Uint8Array;
  width: number;
  height: number;
}

export interface Screens {
  list(): Promise<Screen[]>;
  capture(area: Rectangle): Promise<Picture>;
}

export interface Theme {
  isDark(): boolean;
  onChange(listener: () => void): () => void;
}

/** Something to start: a program with its arguments as one text. */
export interface JumpTask {
  title: string;
  description: string;
  program: string;
  args: string;
  iconPath: string;
  iconIndex: number;
}

export interface JumpList {
  /** What the person has taken out since the list was last set. */
  removed(): Promise<Pick<JumpTask, 'program' | 'args'>[]>;
  /** Gives "ok", or the system's word for what went wrong. No categories: an empty list. */
  set(categories: { name: string; tasks: JumpTask[] }[]): Promise<string>;
}

export interface LoginItem {
  isOn(): Promise<boolean>;
  /** Opens the app, which has one such item for all its companies, with these words. */
  set(on: boolean, words: string[]): Promise<void>;
}
