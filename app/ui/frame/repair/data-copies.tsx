import type { CompanyBackup } from '../../../../common/records/company-backup.ts';
import type { DataCopy } from '../../../../common/records/repair-state.ts';
import { SettingsGroup } from '../../controls/layout/group.tsx';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { fullTime } from '../../controls/time-texts.ts';
import { RepairButton } from './repair-button.tsx';
import { copyLabel, type RepairActions } from './use-repair-actions.ts';

interface DataCopiesProps {
  backups: CompanyBackup[];
  usable: DataCopy[];
  /** How many this version cannot open. */
  newer: number;
  actions: RepairActions;
}

export function DataCopies({ backups, usable, newer, actions }: DataCopiesProps) {
  return (
    <>
      {backups.length > 0 && (
        <SettingsGroup title="Backups">
          {backups.map((backup) => (
            <SettingsRow key={backup.path} label={fullTime(backup.createdAt)}>
              <RepairButton
                actions={actions}
                kind={`restore:${backup.path}`}
                aria-label={`Restore the backup from ${fullTime(backup.createdAt)}`}
                onClick={() => actions.restoreBackup(backup)}
              >
                Restore
              </RepairButton>
            </SettingsRow>
          ))}
        </SettingsGroup>
      )}
      {usable.length > 0 && (
        <SettingsGroup title="Copies from before updates">
          {usable.map((copy) => (
            <SettingsRow key={copy.id} label={copyLabel(copy)}>
              <RepairButton
                actions={actions}
                kind={`restore:${copy.id}`}
                aria-label={`Restore: ${copyLabel(copy)}`}
                onClick={() => actions.restore(copy)}
              >
                Restore
              </RepairButton>
            </SettingsRow>
          ))}
        </SettingsGroup>
      )}
      {newer > 0 && (
        <small>
          {newer === 1 ? 'One copy is' : `${newer} copies are`} from a newer version and cannot be opened here.
        </small>
      )}
    </>
  );
}
