import './settings-nav.css';
import { signal } from '@preact/signals';
import { useEffect, useRef } from 'preact/hooks';
import { shownPcName } from '../../../common/records/system-info.ts';
import { Button } from '../controls/button.tsx';
import { Centered, EmptyState } from '../controls/empty-state.tsx';
import { ErrorBoundary } from '../controls/error-boundary.tsx';
import { ListRow } from '../controls/layout/list-row.tsx';
import { Page } from '../controls/layout/page.tsx';
import { Awaiting } from '../controls/lazy.tsx';
import { useContextMenu } from '../controls/menus/use-context-menu.ts';
import { systemInfo } from '../data/load/store-state.ts';
import { needsHttps, opensOverHttps } from '../foundation/link/needs-https.ts';
import { canCall } from '../foundation/link/session.ts';
import { isPcWindow } from '../foundation/platform.ts';
import type { Route } from '../foundation/routes/route.ts';
import { goTo, navigate, route as shownRoute } from '../foundation/routes/router.ts';
import { backToWorkspace } from '../foundation/routes/workspace-route.ts';
import { backButton } from '../frame/header/cells.ts';
import type { HeaderProps } from '../frame/header/frame-header.tsx';
import type { Area } from '../frame/views/view.ts';
import { entryMenu, openDataEntry } from './open-data-entry.ts';
import { clearMatches, followMatches, matchCount, nextMatch } from './search/row-matches.ts';
import { searchSettings, useSearchData } from './search/search-settings.ts';
import { settingsQuery } from './search/settings-query.ts';
import { allowedPages, pageForSection, type SettingsPage, settingsPages } from './settings-pages.ts';

const searchOpen = signal(false);

export const area: Area = {
  sidebar: (route) => ({ key: 'settings', body: <SettingsNav open={pageOf(route)} />, header: settingsHeader }),
  main(route) {
    const page = pageOf(route);
    const header = () => ({
      title: page?.title,
      lead: backButton(backToWorkspace, 'Back to workspace'),
      cells: page?.file && canCall('system.root') ? [{ id: 'file', slot: <OpenFileButton {...page.file} /> }] : [],
    });
    return { key: 'settings', body: page && <PageBody page={page} />, header };
  },
  phone(route) {
    const page = route.view === 'settings' && route.section && pageOf(route);
    if (!page) return { key: 'settings-list', body: <SettingsNav />, back: 'tasks', header: settingsHeader };
    return {
      key: 'settings',
      body: <PageBody page={page} />,
      title: page.title,
      back: 'settings',
      header: settingsHeader,
    };
  },
};

function settingsHeader(): HeaderProps {
  return {
    title: 'Settings',
    search: {
      label: 'Search settings',
      placeholder: 'Search settings',
      open: searchOpen.value || settingsQuery.value !== '',
      query: settingsQuery.value,
      onQuery: (query) => (settingsQuery.value = query),
      onOpenChange: (open) => (searchOpen.value = open),
      onSubmit: goToNextHit,
    },
  };
}

/** The next row of the open page, else another page. */
function goToNextHit(query: string): void {
  if (!query.trim() || nextMatch()) return;
  const section = shownRoute.value.view === 'settings' ? shownRoute.value.section : undefined;
  const hit = searchSettings(query).find(({ id }) => id !== section);
  if (hit) goTo.settings(hit.id);
}

function PageBody({ page }: { page: SettingsPage }) {
  return allowedPages().includes(page) ? <SettingsView page={page} /> : <ClosedPage page={page} />;
}

function pageOf(route: Route): SettingsPage | undefined {
  return pageForSection(route.view === 'settings' ? route.section : undefined);
}

/** What the page shows is a file that a person or an agent can also edit. */
function OpenFileButton({ path, base, label }: NonNullable<SettingsPage['file']>) {
  const menu = useContextMenu(() => entryMenu(path, base));
  const icon = path.includes('.') ? 'file' : 'folder';
  return (
    <Button variant="ghost" icon={icon} onClick={() => openDataEntry(path, base)} {...menu}>
      {label}
    </Button>
  );
}

/** `open` is the page that stands beside the list; a phone has none. */
function SettingsNav({ open }: { open?: SettingsPage }) {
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

function SettingsView({ page }: { page: SettingsPage }) {
  const content = useRef<HTMLDivElement>(null);
  const Content = page.view.get();
  const query = settingsQuery.value;
  useSearchData(query);
  useEffect(() => (content.current ? followMatches(content.current, query) : undefined), [query, Content]);
  useEffect(() => clearMatches, [page]);

  if (!Content) return <Awaiting code={page.view} />;
  return (
    <Page key={page.id} content={content} section={page.id}>
      <ErrorBoundary>
        <Content />
      </ErrorBoundary>
    </Page>
  );
}

/** Stands where a text or a link has led to a page that this connection does not open. */
function ClosedPage({ page }: { page: SettingsPage }) {
  const place = `Settings › ${page.title}`;
  return (
    <Centered>
      <EmptyState>
        {isHttpsPage(page) ? needsHttps(place) : `${place} is for the owner of the organisation.`}
      </EmptyState>
    </Centered>
  );
}

function isHttpsPage({ requires }: SettingsPage): boolean {
  return requires.some(opensOverHttps);
}
