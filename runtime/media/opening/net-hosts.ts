import { OstrelError } from '../../../common/errors.ts';
import { rejectParam } from '../../../common/fields/params.ts';
import type { KvStore } from '../../storage/kv-store.ts';

/** The other computer that a network path names. "?" and "." stand for this one. */
export function netHostOf(path: string): string | undefined {
  const host = /^[\\/]{2}(?:[?.][\\/]UNC[\\/])?([^\\/]+)/i.exec(path)?.[1]?.toLowerCase();
  return host === '?' || host === '.' ? undefined : host;
}

/** Touching such a path hands this PC's login to its host, so this comes before any look at the disk. */
export function checkNetHost(kv: KvStore, path: string): void {
  const netHost = netHostOf(path);
  if (!netHost || allowedHosts(kv).includes(netHost)) return;
  throw new OstrelError(
    'forbidden',
    `${netHost} is another computer on the network. Opening a file there signs this PC in to it, so Tamsel asks once before it goes there.`,
    { details: { netHost } },
  );
}

export function allowNetHost(kv: KvStore, typed: string, now: number): string {
  const host = typed.trim().toLowerCase();
  if (!/^[^\s\\/]+$/.test(host) || host === '?' || host === '.') rejectParam('host', 'a host name');
  kv.set('files', 'netHosts', [...allowedHosts(kv).filter((other) => other !== host), host].slice(-200), now);
  return host;
}

function allowedHosts(kv: KvStore): string[] {
  const stored = kv.get('files', 'netHosts');
  return Array.isArray(stored) ? stored.filter((host) => typeof host === 'string') : [];
}
