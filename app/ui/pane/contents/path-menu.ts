import { copyText } from '../../controls/copy-text.ts';
import type { MenuSection } from '../../controls/menus/menu-sections.ts';
import { sectionOf } from '../../controls/menus/menu-sections.ts';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { isOnPc } from '../../foundation/platform.ts';
import type { PathPlace } from './path-place.ts';

export function pathMenu({ path, device }: PathPlace): MenuSection[] {
  const opens = !device && canOpenWithSystem();
  return [
    sectionOf([
      opens && { label: 'Open with system', icon: 'app-window', onSelect: () => openPathWithSystem(path) },
      opens && { label: 'Show in folder', icon: 'folder', onSelect: () => openPathWithSystem(path, true) },
      { label: 'Copy path', icon: 'copy', onSelect: () => copyText(path) },
    ]),
  ];
}

/** From a phone it would open out of sight, on the PC's screen. */
export function canOpenWithSystem(): boolean {
  return isOnPc && canCall('files.openPath');
}

export async function openPathWithSystem(path: string, reveal = false): Promise<void> {
  await runOrNotify(() => rpc.call('files.openPath', { path, reveal, anywhere: true }), 'Could not open it');
}
