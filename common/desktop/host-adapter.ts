import type { InputCommand } from '../browser/input-commands.ts';
import type { JsonObject } from '../json.ts';
import type { Ok } from '../methods/method.ts';
import type { NoticePlace } from '../notices.ts';
import type { CompanyStart, OpenedCompany } from '../records/company.ts';
import type { HostMedia } from './host-media.ts';

/**
 * With what a company's secrets are sealed: the system's keyring, or a key in its folder, which a desktop without a keyring
 * has too. Stored beside sealed values, which only the same one opens: these words never change.
 */
type KeyHost = 'desktop' | 'node';

export type PowerEvent = 'resume' | 'unlock' | 'online' | (string & {});

export interface HostNotice extends NoticePlace {
  title: string;
  body: string;
  silent?: boolean;
  /** The newest of a tag replaces the others. It says nothing of what a click opens. */
  tag?: string;
  /** A reminder's time has come: the bubble says so too. */
  due?: true;
}

/** What the app's icon and the tray say. */
export interface Badge {
  count: number;
  /** What becomes of the person's next reminder when they quit. */
  atQuit?: string;
}

export interface AppFacts {
  version: string;
  packaged: boolean;
  resourcesDir: string;
  dataDir: string;
  executable: string;
  pid?: number;
  /** The folder of this PC's companies, and the data folder of the first one. */
  companies?: { dir: string; first: string };
  /** How this company was opened; "join" makes no seed organisation. */
  start?: string;
  /** Set when the browser sandbox is off; `fix` is a command that mends it. */
  sandboxOff?: { fix?: string };
}

export interface HostMemory {
  /** On Windows the swap figures are the commit limit and the commit still free. */
  info(): Promise<{ totalKb: number; freeKb: number; swapTotalKb?: number; swapFreeKb?: number }>;
  /** Closes hidden browser pages. */
  relieve(): Promise<{ tabs: number }>;
}

interface HostScreen {
  index: number;
  x: number;
  y: number;
  width: number;
  height: number;
  primary: boolean;
}

export interface HostPicture {
  data: Uint8Array;
  mime: string;
  width: number;
  height: number;
  /** What it shows, in points of the screen. */
  area?: { x: number; y: number; width: number; height: number };
  screens?: HostScreen[];
}

/** The websites in the side pane of the window, as pictures that move. */
export interface HostSideView {
  /** Starts a tab's picture, or keeps it going; answers its page. */
  cast(request: { tab: string; on: boolean; view?: { width: number; height: number } }): Promise<unknown>;
  input(request: { tab: string; commands: InputCommand[] }): Promise<unknown>;
  nav(request: { tab: string; url?: string; action?: string; dialog?: string }): Promise<unknown>;
  /** Hears of each change of a page, and each new picture, while a picture runs. */
  onUpdate(listener: (update: JsonObject) => void): () => void;
}

/** What the runtime asks of the process it runs in. Only the desktop app has the optional members. */
export interface HostAdapter {
  readonly keyHost: KeyHost;
  readonly app: AppFacts;
  /** The person uses this company in a window of the app's own, which no agent's input reaches. */
  readonly ownWindow: boolean;
  encrypt(text: string): Promise<Uint8Array>;
  /** Fails for bytes that were changed or sealed under another key. */
  decrypt(sealed: Uint8Array, deadlineMs?: number): Promise<string>;
  /** A desktop that also opens what the headless runtime sealed in this folder. */
  readonly opensHeadless?: boolean;
  /** A desktop without a keyring: the key to the secrets lies in the data folder. */
  readonly keyInFile?: boolean;
  /** Says whether the person clicked it, which may take minutes. */
  notify(notice: HostNotice): Promise<boolean>;
  openExternal(address: string): Promise<void>;
  /** With `reveal`, opens the folder that holds the path. */
  openPath(path: string, reveal?: boolean): Promise<void>;
  onPower(listener: (event: PowerEvent) => void): () => void;
  /** Since the person last used keyboard or mouse. */
  idleSeconds(): Promise<number>;
  /** Keeps the PC from sleeping until the returned function is called. `onLost` hears why it ended before. */
  keepAwake(reason: string, onLost?: (why: string) => void): () => void;

  /** Asks the desktop to wait longer for this start. */
  extendBoot?(reason: string): Promise<void>;
  setBadge?(badge: Badge): Promise<unknown>;
  memory?: HostMemory;
  media?: HostMedia;
  /** A picture of one screen, or of all together. `maxEdge` holds for all together only. */
  capture?(wanted: {
    target: { display: number | 'all' };
    format: 'png' | 'jpeg';
    maxEdge?: number;
  }): Promise<HostPicture>;
  /** Whether a person wants to see the window of this agent's browser; until then it is held back. */
  wantAgentWindow?(request: { profile: string; wanted: boolean }): Promise<unknown>;
  /** The page as the bytes of a PDF. */
  printPdf?(html: string): Promise<Uint8Array>;
  /** This PC's Update button; answers the updater's state. */
  update?(): Promise<unknown>;
  restart?(): Promise<void>;
  /** Opens, reads or steers a website in the side pane of the window. */
  sideBrowser?(request: JsonObject): Promise<unknown>;
  sideView?: HostSideView;
  /** Ends the runtime and runs the installer. */
  install?(installerPath: string): Promise<void>;
  /** Shows the company's window, or starts its desktop process. With `create`, its folder is made first. */
  openCompany?(company: { id: string | null; create?: boolean; start?: CompanyStart }): Promise<OpenedCompany>;
  /**
   * Ends the company's processes and moves its folder to the recycle bin. A linked one is started for it where it doesn't run:
   * it alone can tell its other PCs.
   */
  removeCompany?(company: { id: string | null; name?: string; isLinked?: true }): Promise<Ok>;
  /** Opens the app again. */
  repairRelaunch?(): Promise<void>;
  /** Sets the data folder aside, noting its schema, and opens the app with an empty company. */
  repairFresh?(dataSchema?: number): Promise<void>;
  /** The system's Downloads folder. */
  repairDownloads?(): Promise<string>;
  /** Swaps the set-aside data folder back in and restarts. */
  repairBringBack?(appSchema: number): Promise<void>;
}
