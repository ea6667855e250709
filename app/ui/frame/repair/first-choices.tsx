import type { ComponentChildren } from 'preact';
import type { DataCopy, RepairState } from '../../../../common/records/repair-state.ts';
import { fullTime } from '../../controls/time-texts.ts';
import { RepairButton } from './repair-button.tsx';
import type { RepairActions } from './use-repair-actions.ts';

interface FirstChoicesProps {
  state: RepairState;
  /** Copies of the data file that this version can open. */
  copies: DataCopy[];
  actions: RepairActions;
}

/** For data that this version cannot open: bring it back, keep it or begin anew. */
export function FirstChoices({ state, copies: [copy], actions }: FirstChoicesProps) {
  const { problem, canExportData, canStartFresh, platformAsset, companyBackups } = state;
  const able = problem?.versionsThatCanRead[0];
  const [backup] = companyBackups;
  const copyIsNewer = copy && copy.createdAt > (backup?.createdAt ?? 0);
  const newest = copyIsNewer
    ? { kind: `restore:${copy.id}`, at: copy.createdAt, restore: () => actions.restore(copy) }
    : backup && { kind: `restore:${backup.path}`, at: backup.createdAt, restore: () => actions.restoreBackup(backup) };
  return (
    <div class="choices">
      {able && (
        <Choice hint={`Install Tamsel ${able}, open it once, then update.`}>
          <RepairButton
            actions={actions}
            kind="download"
            large
            variant="primary"
            onClick={() => actions.download(able, platformAsset === true)}
          >
            Keep my old data
          </RepairButton>
        </Choice>
      )}
      {!able && newest && (
        <Choice hint={`From ${fullTime(newest.at)}. What came later is not in it.`}>
          <RepairButton actions={actions} kind={newest.kind} large variant="primary" onClick={newest.restore}>
            Restore my newest backup
          </RepairButton>
        </Choice>
      )}
      {!able && canExportData && (
        <Choice hint="Save a ZIP copy of your data in Downloads.">
          <RepairButton
            actions={actions}
            kind="export"
            large
            variant={newest ? undefined : 'primary'}
            onClick={actions.exportData}
          >
            Export my data
          </RepairButton>
        </Choice>
      )}
      {canStartFresh && (
        <Choice hint="Your old data stays safe in a folder.">
          <RepairButton actions={actions} kind="fresh" large onClick={actions.startFresh}>
            Start fresh
          </RepairButton>
        </Choice>
      )}
    </div>
  );
}

function Choice({ hint, children }: { hint: string; children: ComponentChildren }) {
  return (
    <div>
      {children}
      <small>{hint}</small>
    </div>
  );
}
