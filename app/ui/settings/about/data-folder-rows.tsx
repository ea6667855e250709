import { Button } from '../../controls/button.tsx';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { sectionOf } from '../../controls/menus/menu-sections.ts';
import { joinPcPath } from '../../data/files/join-pc-path.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { openFileTab } from '../../pane/contents/open-tabs.ts';
import { openPathWithSystem } from '../../pane/contents/path-menu.ts';
import { openPcPath } from './open-pc-path.ts';

export function DataFolderRows() {
  const { data: root } = useLoad(() => rpc.call('system.root'), []);
  const folder = root?.path;
  const settingsFile = folder ? joinPcPath(folder, 'settings.json') : undefined;
  const menu = sectionOf([
    settingsFile !== undefined &&
      canCall('files.openPath') && {
        label: 'Open with system',
        icon: 'app-window',
        onSelect: () => openPathWithSystem(settingsFile),
      },
  ]);
  return (
    <>
      <SettingsRow label="Data folder" hint={folder ?? '–'}>
        <Button aria-label="Open the data folder" disabled={!folder} onClick={() => folder && openPcPath(folder)}>
          Open
        </Button>
      </SettingsRow>
      <SettingsRow
        label="settings.json"
        hint="Tell your AI what to change – or edit the file yourself"
        menu={() => [menu]}
      >
        <Button
          aria-label="Open settings.json"
          disabled={!settingsFile}
          onClick={() => settingsFile && openFileTab({ path: settingsFile })}
        >
          Open
        </Button>
      </SettingsRow>
    </>
  );
}
