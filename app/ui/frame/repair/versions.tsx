import { Rows } from '../../controls/layout/rows.tsx';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { RepairButton } from './repair-button.tsx';
import type { RepairActions } from './use-repair-actions.ts';

/** The published versions, a page at a time. `needed` is the one that can still read the data. */
export function Versions({ needed, actions }: { needed?: string; actions: RepairActions }) {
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
