import { useEffect } from 'preact/hooks';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { SettingsGroup } from '../../controls/layout/group.tsx';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { BackupRow } from './backup-row.tsx';
import { ChatExportRow } from './chat-export-row.tsx';
import { DataFolderRows } from './data-folder-rows.tsx';
import { RestoreRow } from './restore-row.tsx';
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

function BackupRows() {
  const { data: status, reload } = useLoad(() => rpc.call('system.restoreStatus'), []);
  // A runtime that has started again may just have restored.
  useEffect(() => rpc.onOpen(reload), []);
  return (
    <>
      <BackupRow newest={status?.backups[0]} onSaved={reload} />
      <RestoreRow status={status} reload={reload} />
    </>
  );
}
