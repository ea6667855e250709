import { appKey, type SecuritySettings } from '../../../common/security/security-settings.ts';

interface ComputerGuard {
  /** The app's own processes, whose windows are not to be operated. */
  appPids: number[];
  /** The only apps that may be operated; null when no list applies. */
  apps: string[] | null;
}

/** What the computer-use helper is told. */
export function computerGuard(
  { mode, computer, computerApps }: SecuritySettings,
  pids: (number | undefined)[],
  openApps: string[],
): ComputerGuard {
  if (mode === 'trust') return { appPids: [], apps: null };
  const appPids = pids.flatMap((pid) => (pid !== undefined && Number.isInteger(pid) && pid > 0 ? pid : []));
  const apps = [...computerApps, ...openApps].map(appKey).filter(Boolean);
  return {
    appPids: [...new Set(appPids)].sort((a, b) => a - b),
    apps: computer === 'chosen' ? [...new Set(apps)].sort() : null,
  };
}
