import './repair-screen.css';
import { useState } from 'preact/hooks';
import {
  type DataCopy,
  isDataWell,
  isDiskProblem,
  isKeyringProblem,
  type RepairState,
} from '../../../../common/records/repair-state.ts';
import { Button } from '../../controls/button.tsx';
import { Icon } from '../../controls/icon.tsx';
import { AskDialog } from '../../controls/layers/ask-dialog.tsx';
import { Fold } from '../../controls/layout/fold.tsx';
import { osName } from '../../foundation/platform.ts';
import { canPickFolder } from '../../settings/about/folder-choice.ts';
import { DataCopies } from './data-copies.tsx';
import { FirstChoices } from './first-choices.tsx';
import { RepairButton } from './repair-button.tsx';
import { repairTexts } from './repair-texts.ts';
import { useRepairActions } from './use-repair-actions.ts';
import { Versions } from './versions.tsx';

/** Stands in for the whole app while its company does not start. */
export function RepairScreen({ state }: { state: RepairState }) {
  const [moreOpen, setMoreOpen] = useState(false);
  const [versionsOpen, setVersionsOpen] = useState(false);
  const actions = useRepairActions(state);
  const { problem, backups, companyBackups, appSchema } = state;
  if (!problem) return null;

  const copyOpensHere = ({ schema }: DataCopy) => schema <= appSchema;
  const usable = backups.filter(copyOpensHere);
  const { title, body, more } = repairTexts(problem, usable.length, osName === 'linux');
  const isKeyring = isKeyringProblem(problem);
  const isDisk = isDiskProblem(problem);
  /** Another version would not open it either. */
  const isShut = isKeyring || isDisk;
  const hasChoices = problem.versionsThatCanRead.length > 0 || problem.code === 'data_unreadable';
  const canRestore = !isDataWell(problem) && (!isDisk || moreOpen);

  function toggleVersions(): void {
    setVersionsOpen(!versionsOpen);
    if (!versionsOpen && !actions.versions) void actions.loadVersions(1);
  }
  const retry = (variant?: 'primary' | 'ghost') => (
    <RepairButton actions={actions} kind="retry" large={variant !== 'ghost'} variant={variant} onClick={actions.retry}>
      Try again
    </RepairButton>
  );
  const otherVersion = (variant?: 'primary' | 'ghost') => (
    <Button
      large={variant !== 'ghost'}
      variant={variant}
      aria-expanded={versionsOpen}
      disabled={actions.busy !== undefined}
      onClick={toggleVersions}
    >
      Other version…
    </Button>
  );
  const exportData = state.canExportData && (
    <RepairButton actions={actions} kind="export" variant="ghost" onClick={actions.exportData}>
      Export my data
    </RepairButton>
  );
  const diagnostics = (
    <RepairButton actions={actions} kind="diagnostics" variant="ghost" onClick={actions.saveDiagnostics}>
      Export diagnostics
    </RepairButton>
  );

  return (
    <>
      <main class="repair-screen">
        <div role="alert" aria-labelledby="repair-title">
          <header>
            <Icon name="warning-circle" size={28} />
            <h1 id="repair-title">{title}</h1>
            {body.map((text) => (
              <p key={text}>{text}</p>
            ))}
            {!isShut && !hasChoices && !more && problem.detail && <p class="detail">{problem.detail}</p>}
          </header>

          {hasChoices ? (
            <>
              <FirstChoices state={state} copies={usable} actions={actions} />
              <div class="quiet">
                {otherVersion('ghost')}
                {problem.versionsThatCanRead.length > 0 && exportData}
                {diagnostics}
                {retry('ghost')}
              </div>
            </>
          ) : (
            <div class="main">
              {retry(problem.code === 'schema_newer' ? undefined : 'primary')}
              {problem.code === 'workspace_missing' && canPickFolder && (
                <RepairButton actions={actions} kind="workspace" large onClick={actions.chooseWorkspace}>
                  Choose it…
                </RepairButton>
              )}
              {problem.code === 'workspace_missing' && (
                <RepairButton actions={actions} kind="emptyWorkspace" large onClick={actions.remakeWorkspace}>
                  Make an empty one
                </RepairButton>
              )}
              {problem.keyLost && (
                <RepairButton actions={actions} kind="newKey" large onClick={actions.openWithNewKey}>
                  Open with a new key
                </RepairButton>
              )}
              {!isShut && !problem.keyLost && otherVersion(problem.code === 'schema_newer' ? 'primary' : undefined)}
              {more && (
                <Button variant="ghost" aria-expanded={moreOpen} onClick={() => setMoreOpen(!moreOpen)}>
                  More…
                </Button>
              )}
            </div>
          )}

          {versionsOpen && <Versions needed={problem.versionsThatCanRead[0]} actions={actions} />}
          {moreOpen && more && (
            <div class="more">
              {[problem.detail, ...more].map((text) => text && <p key={text}>{text}</p>)}
              {isDisk && <p>Your data is in {state.dataFolder}</p>}
            </div>
          )}
          {!hasChoices && (!isShut || moreOpen) && (
            <div class="quiet">
              {isKeyring && otherVersion('ghost')}
              {exportData}
              {state.canStartFresh && (
                <RepairButton actions={actions} kind="fresh" variant="ghost" onClick={actions.startFresh}>
                  Start fresh – keep my old data
                </RepairButton>
              )}
              {diagnostics}
            </div>
          )}
          {canRestore && (
            <DataCopies
              backups={companyBackups}
              usable={usable}
              newer={backups.length - usable.length}
              actions={actions}
            />
          )}
          {hasChoices && problem.detail && !more && (
            <Fold label="Technical details">
              <p class="detail">{problem.detail}</p>
            </Fold>
          )}
          <p role="status" class={actions.note?.error ? 'note tone-error' : 'note'}>
            {actions.note?.text}
          </p>
        </div>
      </main>
      <AskDialog />
    </>
  );
}
