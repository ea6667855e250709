import { debInstallCommand } from '../../../../common/desktop/deb-install-command.ts';
import type { PageEvents } from '../../foundation/link/page-events.ts';
import { pcText } from '../../foundation/pc-text.ts';
import { isPcWindow } from '../../foundation/platform.ts';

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

/** How the PC gets an update that a browser cannot install. */
export function installHint(update: Update, downloadsByItself: boolean): string | undefined {
  const { status = '', availableVersion, needsPassword, automaticInstall, waitsForPress } = update;
  if (!availableVersion || !['available', 'downloading', 'downloaded', 'error'].includes(status)) return undefined;
  if (needsPassword) return 'Install it on your PC: it asks for the password there';
  if (!automaticInstall || waitsForPress) return 'Install it on your PC, in Settings › About there';
  if (downloadsByItself) return 'Your PC installs it by itself when idle';
  return 'Turn on Download updates automatically, and your PC installs it when idle';
}

export function restartHint({ needsPassword, automaticInstall, waitsForPress }: Update): string {
  if (needsPassword) return 'Installing waits for your click and password';
  if (!automaticInstall) return pcText('On this PC you download and install a new version yourself');
  if (waitsForPress) return pcText('This PC restarts only when you press Restart');
  return isPcWindow ? 'Restarts only when you are idle' : 'On your PC: restarts only when you are idle';
}
