import { signal } from '@preact/signals';
import { keptSearch } from '../frame/header/cells.ts';
import type { HeaderProps } from '../frame/header/frame-header.tsx';
import { teamAddMenu } from './menus/team-add-menu.ts';

export const teamSearch = signal({ open: false, query: '' });

export function teamHeader(): HeaderProps {
  const menu = teamAddMenu();
  return {
    title: 'Team',
    cells: menu.length > 0 ? [{ id: 'add', icon: 'plus', label: 'Add', menu }] : [],
    search: keptSearch(teamSearch, { label: 'Search the team' }),
  };
}
