import type { Services } from '../../services.ts';

/** The turn in which an agent started an install. */
export interface InstalledBy {
  agentId: string;
  runId: string;
  conversationId?: string;
  taskId?: string;
}

/** Written before an installer runs, so that the next start can tell whether it landed. */
export interface InstallRecord {
  to?: string;
  from: string;
  installer?: string;
  by?: InstalledBy;
  /** The process id of the app that started the installer. */
  pid?: number;
  at: number;
}

export const systemNamespace = 'system';
const key = 'install';

export function readInstall({ kv }: Pick<Services, 'kv'>): InstallRecord | undefined {
  return kv.get<InstallRecord | null>(systemNamespace, key) ?? undefined;
}

export function recordInstall(
  services: Pick<Services, 'clock' | 'host' | 'kv'>,
  install: Pick<InstallRecord, 'to' | 'installer' | 'by'>,
): InstallRecord {
  const { version, pid } = services.host.app;
  const record = { ...install, from: version, pid, at: services.clock.now() };
  services.kv.set(systemNamespace, key, record, record.at);
  return record;
}

/** The updater is about to restart the app on that version. */
export function recordRestartInstall(services: Pick<Services, 'clock' | 'host' | 'kv'>, to: string): void {
  recordInstall(services, { to });
}

export function removeInstall({ kv }: Pick<Services, 'kv'>): void {
  kv.delete(systemNamespace, key);
}
