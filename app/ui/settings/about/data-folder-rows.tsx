import { Button } from '../../controls/button.tsx';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { rpc } from '../../foundation/link/rpc.ts';
import { entryMenu, openDataEntry } from '../open-data-entry.ts';
import { openPcPath } from './open-pc-path.ts';

const settingsFile = 'settings.json';

export function DataFolderRows() {
  const { data: root } = useLoad(() => rpc.call('system.root'), []);
  const folder = root?.path;
  return (
    <>
      <SettingsRow label="Data folder" hint={folder ?? '–'}>
        <Button aria-label="Open the data folder" disabled={!folder} onClick={() => folder && openPcPath(folder)}>
          Open
        </Button>
      </SettingsRow>
      <SettingsRow
        label={settingsFile}
        hint="Tell your AI what to change – or edit the file yourself"
        menu={() => entryMenu(settingsFile)}
      >
        <Button aria-label="Open settings.json" onClick={() => openDataEntry(settingsFile)}>
          Open
        </Button>
      </SettingsRow>
    </>
  );
}
