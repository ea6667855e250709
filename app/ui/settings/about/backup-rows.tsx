import { useEffect } from 'preact/hooks';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { BackupRow } from './backup-row.tsx';
import { RestoreRow } from './restore-row.tsx';

export function BackupRows() {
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
