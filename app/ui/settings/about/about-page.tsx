import { SettingsGroup } from '../../controls/layout/group.tsx';
import { canCall } from '../../foundation/link/session.ts';
import { BackupRows } from './backup-rows.tsx';
import { ChatExportRow } from './chat-export-row.tsx';
import { DataFolderRows } from './data-folder-rows.tsx';
import { AutoDownloadRow, VersionRow } from './version-rows.tsx';

export function AboutPage() {
  return (
    <>
      <SettingsGroup id="settings-about" title="Tamsel">
        <VersionRow />
        <AutoDownloadRow />
      </SettingsGroup>
      <SettingsGroup id="settings-data" title="Your data">
        {canCall('system.root') && <DataFolderRows />}
        {canCall('system.backup') && <BackupRows />}
        {canCall('chats.export') && <ChatExportRow />}
      </SettingsGroup>
    </>
  );
}
