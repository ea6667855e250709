import { Button } from '../controls/button.tsx';
import { sectionOf } from '../controls/menus/menu-sections.ts';
import { useContextMenu } from '../controls/menus/use-context-menu.ts';
import { canCall } from '../foundation/link/session.ts';
import { isFile, openDataEntry, openDataEntryOutside } from './open-data-entry.ts';

/** Opens what a settings page writes: people and agents may edit it there as well. */
export function OpenFileButton({ path }: { path: string }) {
  const menu = useContextMenu(() => [
    sectionOf([
      canCall('files.openPath') && {
        label: 'Open with system',
        icon: 'app-window',
        onSelect: () => openDataEntryOutside(path),
      },
    ]),
  ]);
  const file = isFile(path);
  return (
    <Button variant="ghost" icon={file ? 'file' : 'folder'} onClick={() => openDataEntry(path)} {...menu}>
      {file ? `Open ${path.split('/').pop()}` : 'Open folder'}
    </Button>
  );
}
