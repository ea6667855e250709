import type { HandsGuard } from '../../../common/desktop/hands.ts';
import { appKey, type SecuritySettings } from '../../../common/security/security-settings.ts';

/** In any mode, no agent answers for the person in the app's own windows. */
export function computerGuard(
  { mode, computer, computerApps }: SecuritySettings,
  pids: (number | undefined)[],
  openApps: string[],
): HandsGuard {
  const appPids = pids.flatMap((pid) => (pid !== undefined && Number.isInteger(pid) && pid > 0 ? pid : []));
  const apps = [...computerApps, ...openApps].map(appKey).filter(Boolean);
  return {
    appPids: [...new Set(appPids)].sort((a, b) => a - b),
    apps: mode === 'secure' && computer === 'chosen' ? [...new Set(apps)].sort() : null,
  };
}
