import { searchSettings, useSearchData } from './search/search-settings.ts';
import { settingsQuery } from './search/settings-query.ts';
import './settings-nav.css';
import { shownPcName } from '../../../common/records/system-info.ts';
import { EmptyState } from '../controls/empty-state.tsx';
import { ListRow } from '../controls/layout/list-row.tsx';
import { systemInfo } from '../data/load/store-state.ts';
import { needsHttps } from '../foundation/link/needs-https.ts';
import { isPcWindow } from '../foundation/platform.ts';
import { navigate } from '../foundation/routes/router.ts';
import { isHttpsPage } from './closed-page.tsx';
import { matchCount } from './search/row-matches.ts';
import { allowedPages, type SettingsPage, settingsPages } from './settings-pages.ts';

/** `open` is the page that stands beside the list; a phone has none. */
export function SettingsNav({ open }: { open?: SettingsPage }) {
  useSearchData(settingsQuery.value);
  const hits = searchSettings(settingsQuery.value);
  const pages = allowedPages().filter((page) => hits.includes(page) || (page === open && matchCount.value > 0));
  const httpsPages = settingsPages.filter(isHttpsPage).map(({ title }) => title);
  const pcName = !isPcWindow && shownPcName(systemInfo.value);
  return (
    <nav class="settings-nav" aria-label="Settings">
      {pcName && <small class="ellipsis">Settings of {pcName}</small>}
      {pages.map(({ id, icon, title }) => (
        <ListRow
          key={id}
          icon={icon}
          label={title}
          current={id === open?.id}
          onClick={() => navigate({ view: 'settings', section: id }, { replace: open !== undefined })}
        />
      ))}
      {pages.length === 0 && <EmptyState>No matching settings</EmptyState>}
      {httpsPages.length > 0 && <small>{needsHttps(`The rest (${httpsPages.join(', ')})`)}</small>}
    </nav>
  );
}
