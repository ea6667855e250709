export type UpdaterEvent =
  | { type: 'checking-for-update' }
  | { type: 'update-available'; version: string }
  | { type: 'update-not-available' }
  | { type: 'download-progress'; percent: number }
  | { type: 'update-downloaded' }
  /** By another company's window. Only a restart is missing. */
  | { type: 'update-installed'; version: string }
  /** From here on the person installs by hand. */
  | { type: 'manual-only' }
  | { type: 'error'; error: unknown };

/** Finds, fetches and installs new versions on one system. The update service says when. */
export interface Updater {
  /** Otherwise the person is offered the file. */
  readonly installsItself: boolean;
  on(listener: (event: UpdaterEvent) => void): void;
  checkForUpdates(): Promise<void>;
  /** Looks whether the app on this PC is newer than the one that runs. */
  checkInstalled?(): Promise<boolean>;
  /** Ends with a downloaded update whose checksum was right, or fails. */
  downloadUpdate(): Promise<void>;
  /** Starts whatever installs the update once this process has ended, and quits. */
  quitAndInstall(): void;
  /** Where installing asks for the system's password. */
  authorizeInstall?(version: string): Promise<InstallAuthorization>;
}

export interface InstallAuthorization {
  run(): Promise<void>;
  abort(): void;
}

/** Why an install did not happen, and what the person can do now. */
export class InstallRefusal extends Error {
  constructor(
    message: string,
    readonly next: 'retry' | 'redownload' | 'manual',
    /** The person called it off. */
    readonly quiet = false,
  ) {
    super(message);
  }
}

/** Where nothing can be updated. */
export const inertUpdater: Updater = {
  installsItself: false,
  on() {},
  async checkForUpdates() {},
  async downloadUpdate() {},
  quitAndInstall() {},
};

export class UpdateError extends Error {
  constructor(
    readonly code: string,
    message: string,
  ) {
    super(message);
  }
}
