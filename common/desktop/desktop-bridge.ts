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

/** What the desktop window gives its page. */
export interface DesktopBridge {
  connect(): unknown;
  /** Can be taken once. The connector calls back with the runtime's port, or with an error. */
  claimConnector(): (done: (port: unknown, error?: unknown) => void) => void;
  platform?: string;
  openExternal(address: string): Promise<unknown>;
  /** The chooser gives nothing when it is cancelled. */
  files?: { pickFolder?(purpose: string): Promise<string | null | undefined> };
  /** Lets the page open the microphone or the camera. */
  armMedia?(kinds: ('audio' | 'video')[]): Promise<unknown>;
  /** A picture of the window, as a data address. */
  capture?: { window(): Promise<string> };
  /** The shortcut of the feedback key, which works in the window's browser tabs too. */
  onFeedbackKey?(listener: (phase: 'down' | 'up') => void): () => void;
  broker?: DesktopBroker;
  bubbleState?(): Promise<{ wayland?: boolean }>;
  /** Downloads, installs or restarts, by what the updater is at. */
  updates?: { apply(): Promise<unknown> };
  setTitleBarDim?(dim: boolean): unknown;
  setTitleBarLayout?(layout: 'compact' | 'columns'): unknown;
}
