import { copyText } from '../../controls/copy-text.ts';
import type { MenuSection } from '../../controls/menus/menu-sections.ts';
import { sectionOf } from '../../controls/menus/menu-sections.ts';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { isOnPc } from '../../foundation/platform.ts';
import type { PathPlace } from './path-place.ts';

export function pathMenu({ path, device }: PathPlace): MenuSection[] {
  const open = device ? undefined : systemOpener();
  return [
    sectionOf([
      open && { label: 'Open with system', icon: 'app-window', onSelect: () => open(path) },
      open && { label: 'Show in folder', icon: 'folder', onSelect: () => open(path, true) },
      { label: 'Copy path', icon: 'copy', onSelect: () => copyText(path) },
    ]),
  ];
}

export function canOpenWithSystem(): boolean {
  return isOnPc && canCall('files.openPath');
}

/** Opens a path with the PC's own program. Nothing on a phone, from where that would be out of sight, on the PC's screen. */
export function systemOpener(): ((path: string, reveal?: boolean) => Promise<void>) | undefined {
  if (!canOpenWithSystem()) return undefined;
  return async (path, reveal = false) => {
    await runOrNotify(() => rpc.call('files.openPath', { path, reveal, anywhere: true }), 'Could not open it');
  };
}
