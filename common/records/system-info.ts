/** One line on how this start came about, shown until the next one. */
export interface StartNotice {
  id: string;
  text: string;
  at: number;
  /** An install did not land; `to` is the version it aimed at. */
  failed?: true;
  to?: string;
  /** About the PC itself: in a browser elsewhere, "this PC" would be another. */
  atPc?: true;
}

/** The answer of `system.info` to the owner and the owner's devices. */
export interface SystemInfo {
  version: string;
  platform: string;
  arch: string;
  dataDir: string;
  deviceId?: string;
  deviceName?: string;
  packaged: boolean;
  startedAt: number;
  peer: {
    status: 'closed' | 'off' | 'open' | 'error';
    mode: string;
    port?: number;
    error?: string;
    addresses: string[];
  };
  notice?: StartNotice;
  posixShell?: { kind: string; gitBash: string; distro?: string };
  /** The PC's browser runs without its sandbox; `fix` is a command that mends it. */
  sandboxOff?: { fix?: string };
  /** Why the PC cannot be kept awake, where that was last tried in vain. */
  awakeFailure?: string;
  /** The company runs without the desktop app, which alone can leave a helper behind that starts it again. */
  noWakeHelper?: true;
  /** This version has a public library to read and share with. */
  library: boolean;
}

const maxShownPcName = 40;

/** The name of the runtime's PC, short enough for a line of the page. */
export function shownPcName(info: Partial<Pick<SystemInfo, 'deviceName'>> | null): string | undefined {
  return info?.deviceName?.trim().slice(0, maxShownPcName);
}
