import { signal } from '@preact/signals';
import { goTo, route } from '../../foundation/routes/router.ts';
import type { HeaderProps } from '../../frame/header/frame-header.tsx';
import { nextMatch } from './row-matches.ts';
import { searchSettings } from './search-settings.ts';
import { settingsQuery } from './settings-query.ts';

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
      onSubmit: goToNextHit,
    },
  };
}

/** The next row of the open page, else another page. */
function goToNextHit(query: string): void {
  if (!query.trim() || nextMatch()) return;
  const section = route.value.view === 'settings' ? route.value.section : undefined;
  const hit = searchSettings(query).find(({ id }) => id !== section);
  if (hit) goTo.settings(hit.id);
}
