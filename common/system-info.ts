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
  peer: { status: 'closed' | 'open' | 'error'; mode: string; port?: number; error?: string; addresses: string[] };
  notice?: unknown;
  posixShell?: { kind: string; gitBash: string; distro?: string };
  sandboxOff?: unknown;
}
