import { signal } from '@preact/signals';
import type { HeaderProps } from '../frame/header/frame-header.tsx';
import { teamAddMenu } from './menus/team-add-menu.ts';

export const teamSearch = signal({ open: false, query: '' });

export function teamHeader(): HeaderProps {
  const change = (part: { open: boolean } | { query: string }) =>
    (teamSearch.value = { ...teamSearch.peek(), ...part });
  const menu = teamAddMenu();
  return {
    title: 'Team',
    cells: menu.length > 0 ? [{ id: 'add', icon: 'plus', label: 'Add', menu }] : [],
    search: {
      ...teamSearch.value,
      label: 'Search the team',
      onQuery: (query) => change({ query }),
      onOpenChange: (open) => change({ open }),
    },
  };
}
