import type { ComponentChildren } from 'preact';
import type { RepairState } from '../../../../common/records/repair-state.ts';
import { RepairButton } from './repair-button.tsx';
import type { RepairActions } from './use-repair-actions.ts';

/** For data that this version cannot open: keep it or begin anew. */
export function FirstChoices({ state, actions }: { state: RepairState; actions: RepairActions }) {
  const { problem, canExportData, canStartFresh, platformAsset } = state;
  const bridge = problem?.bridgeVersions[0];
  return (
    <div class="choices">
      {bridge && (
        <Choice hint={`Install Tamsel ${bridge}, open it once, then update.`}>
          <RepairButton
            actions={actions}
            kind="download"
            large
            variant="primary"
            onClick={() => actions.download(bridge, platformAsset === true)}
          >
            Keep my old data
          </RepairButton>
        </Choice>
      )}
      {!bridge && canExportData && (
        <Choice hint="Save a ZIP copy of your data in Downloads.">
          <RepairButton actions={actions} kind="export" large variant="primary" onClick={actions.exportData}>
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
