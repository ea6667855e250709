import { debInstallCommand } from '../../../../common/desktop/deb-install-command.ts';
import type { PageEvents } from '../../foundation/link/page-events.ts';

type Update = PageEvents['update.state'];

export const usualFailure = 'Update failed';
export const installingText = 'Installing – Tamsel opens again by itself';

export function updateStatusText(update: Update | null, packaged = false): string {
  if (!update) return 'Unavailable';
  switch (update.status) {
    case 'development':
      return packaged
        ? 'This package looks for no updates – install a newer one over it'
        : 'Development build – only an installed version updates itself';
    case 'checking':
      return 'Checking for updates…';
    case 'available':
      return `Version ${update.availableVersion} available`;
    case 'downloading':
      return `Downloading ${Math.round(update.percent ?? 0)}%`;
    case 'downloaded':
      return `Version ${update.availableVersion} ready`;
    case 'installing':
      return installingText;
    case 'error':
      return update.message || usualFailure;
    default:
      return 'Up to date';
  }
}

/** The main button of an update, with what it will do, or why its last press failed. */
export function updateAction(
  update: Update | null,
  failure?: string,
): { label: string; primary: boolean; hint?: string } | undefined {
  switch (update?.status) {
    case 'downloaded':
      if (!update.needsPassword) return { label: 'Restart to update', primary: true, hint: failure };
      return {
        label: 'Install update',
        primary: true,
        hint: update.message || failure || 'Asks for your password, then restarts',
      };
    case 'available':
      if (!update.automaticInstall) return { label: 'Download', primary: true, hint: manualHint(update) };
      return {
        label: 'Update',
        primary: true,
        hint:
          failure ||
          (update.needsPassword
            ? 'Downloads the update, asks for your password and restarts'
            : 'Downloads the update and restarts'),
      };
    case 'error':
      return { label: 'Try again', primary: false, hint: failure };
    default:
      return undefined;
  }
}

function manualHint({ downloadURL, message }: Update): string {
  if (!downloadURL?.endsWith('.deb')) {
    return 'Downloads the new version – quit Tamsel, then open the file to install it.';
  }
  return message || `Downloads the new package. Then quit Tamsel and run in a terminal: ${debInstallCommand}`;
}
