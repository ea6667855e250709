import './repair-screen.css';
import type { ComponentChildren, ComponentProps } from 'preact';
import { useState } from 'preact/hooks';
import type { CompanyBackup } from '../../../../common/records/company-backup.ts';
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
import { SettingsGroup } from '../../controls/layout/group.tsx';
import { Rows } from '../../controls/layout/rows.tsx';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { fullTime } from '../../controls/time-texts.ts';
import { osName } from '../../foundation/platform.ts';
import { canPickFolder } from '../../settings/about/folder-choice.ts';
import { repairTexts } from './repair-texts.ts';
import { copyLabel, type RepairActions, useRepairActions } from './use-repair-actions.ts';

/** Stands in for the whole app while its company does not start. */
export function RepairScreen({ state }: { state: RepairState }) {
  const [moreOpen, setMoreOpen] = useState(false);
  const [versionsOpen, setVersionsOpen] = useState(false);
  const actions = useRepairActions(state);
  const { problem, backups, companyBackups, appSchema, triesAgain } = state;
  if (!problem) return null;

  const copyOpensHere = ({ schema }: DataCopy) => schema <= appSchema;
  const usable = backups.filter(copyOpensHere);
  const { title, body, more } = repairTexts(problem, {
    usableCopies: usable.length,
    triesAgain,
    onLinux: osName === 'linux',
  });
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

interface DataCopiesProps {
  backups: CompanyBackup[];
  usable: DataCopy[];
  /** How many this version cannot open. */
  newer: number;
  actions: RepairActions;
}

function DataCopies({ backups, usable, newer, actions }: DataCopiesProps) {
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

interface FirstChoicesProps {
  state: RepairState;
  /** Copies of the data file that this version can open. */
  copies: DataCopy[];
  actions: RepairActions;
}

/** For data that this version cannot open: bring it back, keep it or begin anew. */
function FirstChoices({ state, copies: [copy], actions }: FirstChoicesProps) {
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

/** The published versions, a page at a time. `needed` is the one that can still read the data. */
function Versions({ needed, actions }: { needed?: string; actions: RepairActions }) {
  const { versions: list, busy, loadVersions, download } = actions;
  const isLoading = busy === 'versions';
  const pageButton = (label: string, page: number) => (
    <RepairButton actions={actions} kind="versions" variant="ghost" onClick={() => loadVersions(page)}>
      {label}
    </RepairButton>
  );
  return (
    <section class="versions" aria-label="Tamsel versions">
      <p>Downloads open in your browser. Export your data and quit Tamsel before installing a different version.</p>
      {isLoading && <p role="status">Loading versions…</p>}
      {!isLoading && list?.versions.length === 0 && <p>No versions were found on this page.</p>}
      {!isLoading && list && list.versions.length > 0 && (
        <Rows>
          {list.versions.map(({ version, prerelease, downloadable }) => (
            <SettingsRow
              key={version}
              label={`Tamsel ${version}${version === needed ? ' · needed first' : ''}${prerelease ? ' · test version' : ''}`}
            >
              <RepairButton
                actions={actions}
                kind="download"
                aria-label={`${downloadable ? 'Download' : 'Release page of'} Tamsel ${version}`}
                onClick={() => download(version, downloadable)}
              >
                {downloadable ? 'Download' : 'Release page'}
              </RepairButton>
            </SettingsRow>
          ))}
        </Rows>
      )}
      <div class="quiet">
        {list && list.page > 1 && pageButton('Newer releases', list.page - 1)}
        {list?.more && pageButton('Older releases', list.page + 1)}
        {!list && !isLoading && pageButton('Reload list', 1)}
        <RepairButton actions={actions} kind="download" variant="ghost" onClick={() => download(null, false)}>
          Open GitHub releases
        </RepairButton>
      </div>
    </section>
  );
}

/** While one action runs, the others wait. */
function RepairButton({
  actions,
  kind,
  ...props
}: ComponentProps<typeof Button> & { actions: RepairActions; kind: string }) {
  return <Button busy={actions.busy === kind} disabled={actions.busy !== undefined} {...props} />;
}
