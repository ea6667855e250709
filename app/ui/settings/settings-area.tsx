import { Page } from '../controls/layout/page.tsx';
import { Awaiting } from '../controls/lazy.tsx';
import type { Route } from '../foundation/routes/route.ts';
import type { Area } from '../frame/views/view.ts';
import { SettingsNav, settingsHeader } from './settings-nav.tsx';
import { pageForSection, type SettingsPage } from './settings-pages.ts';

export const area: Area = {
  sidebar: (route) => ({ key: 'settings', body: <SettingsNav open={pageOf(route)} />, header: settingsHeader }),
  main(route) {
    const page = pageOf(route);
    return { key: 'settings', body: page && <SettingsView page={page} />, header: () => ({ title: page?.title }) };
  },
  phone(route) {
    const page = route.view === 'settings' && route.section && pageOf(route);
    if (!page) return { key: 'settings-list', body: <SettingsNav />, back: 'tasks', header: settingsHeader };
    return {
      key: 'settings',
      body: <SettingsView page={page} />,
      title: page.title,
      back: 'settings',
      header: settingsHeader,
    };
  },
};

function pageOf(route: Route): SettingsPage | undefined {
  return pageForSection(route.view === 'settings' ? route.section : undefined);
}

function SettingsView({ page }: { page: SettingsPage }) {
  const Content = page.view.get();
  return Content ? (
    <Page key={page.id}>
      <Content />
    </Page>
  ) : (
    <Awaiting code={page.view} />
  );
}
