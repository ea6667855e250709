import { clamp } from '../../../../common/clamp.ts';
import type { PageEvents } from '../../foundation/link/page-events.ts';
import { installingText, usualFailure } from '../../settings/about/update-texts.ts';

interface UpdateGlyph {
  glyph: 'download' | 'progress' | 'ready' | 'restarting' | 'retry';
  label: string;
  /** What a press does, if anything. */
  action?: 'apply' | 'menu';
}

export const percentOf = ({ percent = 0 }: PageEvents['update.state']): number => clamp(Math.round(percent), 0, 100);

/** How the rail shows an update; nothing while there is none. */
export function updateGlyph(update: PageEvents['update.state']): UpdateGlyph | undefined {
  const { status, automaticInstall, needsPassword, availableVersion, failure, message } = update;
  switch (status) {
    case 'available':
      return { glyph: 'download', label: automaticInstall ? 'Update' : 'Download', action: 'apply' };
    case 'downloading':
      return { glyph: 'progress', label: `Downloading (${percentOf(update)} %)` };
    case 'downloaded':
      return { glyph: 'ready', label: needsPassword ? 'Install update' : 'Restart to update', action: 'menu' };
    case 'installing':
      return { glyph: 'restarting', label: installingText };
    case 'error':
      if (!availableVersion || (failure !== 'download' && failure !== 'open')) return undefined;
      return { glyph: 'retry', label: message || usualFailure, action: 'apply' };
    default:
      return undefined;
  }
}
