import type { HostAdapter } from '../../../common/desktop/host-adapter.ts';
import type { Clock } from '../../../common/time/clock.ts';
import type { KvStore } from '../kv-store.ts';

export interface InstallNeeds {
  clock: Clock;
  host: HostAdapter;
  kv: KvStore;
}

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

export function readInstall({ kv }: Pick<InstallNeeds, 'kv'>): InstallRecord | undefined {
  return kv.get<InstallRecord | null>(systemNamespace, key) ?? undefined;
}

export function recordInstall(
  services: InstallNeeds,
  install: Pick<InstallRecord, 'to' | 'installer' | 'by'>,
): InstallRecord {
  const { version, pid } = services.host.app;
  const record = { ...install, from: version, pid, at: services.clock.now() };
  services.kv.set(systemNamespace, key, record, record.at);
  return record;
}

/** The updater is about to restart the app on that version. */
export function recordRestartInstall(services: InstallNeeds, to: string): void {
  recordInstall(services, { to });
}

export function removeInstall({ kv }: Pick<InstallNeeds, 'kv'>): void {
  kv.delete(systemNamespace, key);
}
