import './settings-nav.css';
import { signal } from '@preact/signals';
import { EmptyState } from '../controls/empty-state.tsx';
import { ListRow } from '../controls/layout/list-row.tsx';
import { navigate } from '../foundation/routes/router.ts';
import type { HeaderProps } from '../frame/header/frame-header.tsx';
import { allowedPages, type SettingsPage, searchSettings, settingsQuery } from './settings-pages.ts';

const settingsSearchOpen = signal(false);

export function settingsHeader(): HeaderProps {
  return {
    title: 'Settings',
    search: {
      label: 'Search settings',
      placeholder: 'Search settings',
      open: settingsSearchOpen.value || settingsQuery.value !== '',
      query: settingsQuery.value,
      onQuery: (query) => (settingsQuery.value = query),
      onOpenChange: (open) => (settingsSearchOpen.value = open),
    },
  };
}

export function SettingsNav({ open }: { open?: SettingsPage }) {
  const pages = searchSettings(settingsQuery.value, allowedPages());
  return (
    <nav class="settings-nav" aria-label="Settings">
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
    </nav>
  );
}
