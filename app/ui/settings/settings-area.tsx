import { Button } from '../controls/button.tsx';
import { useContextMenu } from '../controls/menus/use-context-menu.ts';
import { canCall } from '../foundation/link/session.ts';
import type { Route } from '../foundation/routes/route.ts';
import { backToWorkspace } from '../foundation/routes/workspace-route.ts';
import { backButton } from '../frame/header/cells.ts';
import type { Area } from '../frame/views/view.ts';
import { ClosedPage } from './closed-page.tsx';
import { entryMenu, openDataEntry } from './open-data-entry.ts';
import { settingsHeader } from './search/settings-header.ts';
import { SettingsNav } from './settings-nav.tsx';
import { allowedPages, pageForSection, type SettingsPage } from './settings-pages.ts';
import { SettingsView } from './settings-view.tsx';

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
