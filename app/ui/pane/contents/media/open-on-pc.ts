import type { MenuSection } from '../../../controls/menus/menu-sections.ts';
import { runOrNotify } from '../../../controls/notices/toasts.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { isPcWindow } from '../../../foundation/platform.ts';

/** A stored file, and the path on this PC that it is a copy of. */
interface PcFile {
  id: string;
  name: string;
  path?: string;
}

export function canOpenOnThisPc(path?: string): boolean {
  return isPcWindow && canCall(path ? 'files.openPath' : 'files.open');
}

export async function openOnThisPc({ id, name, path }: PcFile, reveal: boolean): Promise<void> {
  await runOrNotify(
    () =>
      path
        ? rpc.call('files.openPath', { path, reveal, anywhere: true })
        : rpc.call('files.open', { id, name, reveal }),
    "Couldn't open the file",
  );
}

export function openOnPcSection(file: PcFile): MenuSection {
  return {
    items: [
      { label: 'Open', icon: 'app-window', onSelect: () => openOnThisPc(file, false) },
      { label: 'Show in folder', icon: 'folder', onSelect: () => openOnThisPc(file, true) },
    ],
  };
}
