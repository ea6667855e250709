import { Button } from '../controls/button.tsx';
import { useContextMenu } from '../controls/menus/use-context-menu.ts';
import { entryMenu, openDataEntry } from './open-data-entry.ts';
import type { SettingsPage } from './settings-pages.ts';

/** What the page shows is a file that a person or an agent can also edit. */
export function OpenFileButton({ path, base, label }: NonNullable<SettingsPage['file']>) {
  const menu = useContextMenu(() => entryMenu(path, base));
  const icon = path.includes('.') ? 'file' : 'folder';
  return (
    <Button variant="ghost" icon={icon} onClick={() => openDataEntry(path, base)} {...menu}>
      {label}
    </Button>
  );
}
