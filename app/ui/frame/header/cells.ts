import { type Signal, signal } from '@preact/signals';
import type { ComponentChildren } from 'preact';
import type { IconName } from '../../controls/icon-names.ts';
import type { MenuSection } from '../../controls/menus/menu-sections.ts';
import type { Tone } from '../../controls/tone.ts';

export interface ButtonCell {
  id: string;
  icon: IconName;
  label: string;
  onClick?(): void;
  menu?: MenuSection[];
  pressed?: boolean;
  expanded?: boolean;
  /** The id of the element it opens. */
  controls?: string;
  disabled?: boolean;
  busy?: boolean;
  badge?: number | 'dot';
  tone?: Tone;
  class?: string;
}

/** A button, a box for any control, or an empty box that keeps the others in place. */
export type Cell = ButtonCell | { id: string; slot: ComponentChildren } | { id: string; placeholder: true };

/** What a header begins with where its view says nothing: the home of the floating bubble. */
export const firstCells = signal<{ side?: Cell; phone?: Cell; main?: never }>({});

export interface SearchState {
  open: boolean;
  query: string;
  label: string;
  placeholder?: string;
  onQuery(query: string): void;
  onOpenChange(open: boolean): void;
  onSubmit?(query: string): void;
}

/** The state of a search whose words the view keeps in a signal. */
export function keptSearch(
  kept: Signal<Pick<SearchState, 'open' | 'query'>>,
  texts: Pick<SearchState, 'label' | 'placeholder'>,
): SearchState {
  const change = (part: { open: boolean } | { query: string }) => (kept.value = { ...kept.peek(), ...part });
  return { ...kept.value, ...texts, onQuery: (query) => change({ query }), onOpenChange: (open) => change({ open }) };
}

export function backButton(onClick: () => void, label = 'Back'): ButtonCell {
  return { id: 'back', icon: 'arrow-left', label, onClick };
}

export function searchCell(search: SearchState): ButtonCell {
  const onClick = () => (search.open ? closeSearch(search) : search.onOpenChange(true));
  return { id: 'search', icon: 'magnifying-glass', label: search.label, pressed: search.open, onClick };
}

export function withSearchCell(cells: readonly Cell[], search: SearchState | undefined): readonly Cell[] {
  return search && !cells.some(({ id }) => id === 'search') ? [...cells, searchCell(search)] : cells;
}

export function closeSearch({ query, onQuery, onOpenChange }: SearchState): void {
  if (query) onQuery('');
  onOpenChange(false);
}
