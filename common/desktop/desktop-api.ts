import type { NoticePlace } from '../notices.ts';
import type { StoredFile } from '../records/stored-file.ts';
import type { UpdateState } from '../records/update-state.ts';
import type { BubbleGesture, BubbleState, WorkspaceBrowserApi } from './web-tab-record.ts';
import type { WindowUse } from './window-use.ts';

export interface BrokerState {
  state: 'unavailable' | 'checking' | 'missing' | 'asking' | 'waiting' | 'installed' | 'other-user';
  why?: 'later' | 'declined' | 'unanswered' | 'failed';
  /** An older one runs, and the set-up is an update. */
  older?: boolean;
}

/** The Windows service that carries an agent's input to the lock screen. */
export interface DesktopBroker {
  state(): Promise<BrokerState>;
  setUp(): Promise<BrokerState>;
  onState(listener: (state: BrokerState) => void): () => void;
}

/** A folder that a new agent is to live in, and what the agent might be called. */
export interface HomeFolder {
  home: string;
  name: string;
  role: string;
}

export type RuntimeStatus =
  /**
   * `waitsFor`: the system asks the person for the keyring's password, or the company already runs without a window, as
   * the process `holder`.
   */
  | { state: 'starting'; waitsFor?: 'keyring' | 'company'; holder?: number }
  /** `repair`: in place of a company that does not start, and with nothing of it. */
  | { state: 'up'; repair?: true }
  /** `inMs` from now a new one starts. */
  | { state: 'restarting'; inMs: number }
  | { state: 'stopped' };

/** What the window is to show, when a notice was clicked. */
export interface WindowTarget extends NoticePlace {
  /** Call the people of that chat. */
  call?: true;
}

type Listen<Value> = (listener: (value: Value) => void) => () => void;

/** What the desktop window gives its page. A member that this desktop cannot fill is missing. */
export interface DesktopApi {
  connect(): unknown;
  /** Can be taken once. The connector calls back with the runtime's port, or with an error. */
  claimConnector(): (done: (port: unknown, error?: unknown) => void) => void;
  platform?: string;
  /** The app runs from its sources. */
  development?: boolean;
  titleBarHeight?: number;
  onRuntime?: Listen<RuntimeStatus>;
  openExternal(address: string): Promise<unknown>;
  files?: {
    /** Stores what the person chooses. */
    pick?(kind: 'files' | 'images' | 'folder'): Promise<StoredFile[]>;
    /** The chooser gives nothing when it is cancelled. */
    pickFolder?<Purpose extends string>(
      purpose: Purpose,
    ): Promise<(Purpose extends 'agent-home' ? HomeFolder : string) | null | undefined>;
    /** Opens a stored file, or shows it in its folder. */
    openPath?(fileId: string, reveal?: boolean): Promise<unknown>;
  };
  clipboard?: { writeText(text: string): Promise<unknown> };
  /** Lets the page open the microphone or the camera. */
  armMedia?(kinds: ('audio' | 'video')[]): Promise<unknown>;
  /** Pictures of the window and of the first screen, as data addresses. */
  capture?: { window(): Promise<string>; screen?(): Promise<string> };
  /** The window's focus, and what the person does in its websites. */
  onWindowUse?: Listen<WindowUse>;
  /** The person does something in the page. */
  windowUsed?(): void;
  /** The shortcut of the feedback key, which works in the window's browser tabs too. */
  onFeedbackKey?(listener: (phase: 'down' | 'up') => void): () => void;
  onNavigate?: Listen<WindowTarget>;
  /** What has to be saved before the window goes away. The app waits a moment for it. */
  onPrepareRestart?(save: () => unknown): () => void;
  /** A call that is live goes on when its window is closed. */
  voiceLive?(live: boolean): void;
  broker?: DesktopBroker;
  /** Missing where no website can stand in the window. */
  workspaceBrowser?: WorkspaceBrowserApi;
  bubbleState?(): Promise<BubbleState>;
  onBubbleState?: Listen<BubbleState>;
  /** The person pulls the bubble out of its place in the window. */
  bubbleHandle?(gesture: BubbleGesture): void;
  /** The call that the bubble shows, or that there is none any more. */
  bubbleCall?(call: { conversationId: string; title: string } | null): void;
  /** The bubble ended the call of this chat. */
  onEndCall?: Listen<string>;
  updates?: {
    state?(): Promise<Omit<UpdateState, 'ok'>>;
    /** Downloads, installs or restarts, by what the updater is at. */
    apply(): Promise<unknown>;
    defer?(): Promise<unknown>;
    /** The page holds nothing that a restart would lose. */
    setReady?(ready: boolean): void;
  };
  onUpdate?: Listen<Omit<UpdateState, 'ok'>>;
  setTitleBarDim?(dim: boolean): unknown;
  setTitleBarLayout?(layout: 'compact' | 'columns'): unknown;
}
