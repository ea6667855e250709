import { useEffect } from 'preact/hooks';
import { SearchField } from '../../controls/fields/search-field.tsx';
import { useLatest } from '../../controls/hooks/use-latest.ts';
import { registerLayer } from '../../controls/layers/layers.ts';
import { closestTo } from '../../controls/listen.ts';
import { compactLayout } from '../../foundation/layout.ts';
import { closeSearch, type SearchState } from './cells.ts';

export function HeaderSearch(search: SearchState) {
  const { label, placeholder, query, onQuery, onSubmit } = search;
  const latest = useLatest(search);
  useEffect(() => registerLayer({ open: () => compactLayout.value, close: () => closeSearch(latest.current) }), []);

  function onKeyDown(event: KeyboardEvent): void {
    if (event.key === 'Enter') onSubmit?.(query);
    if (event.key !== 'Escape') return;
    event.preventDefault();
    event.stopPropagation();
    closeSearch(search);
    closestTo(event, '.frame-header')
      ?.querySelector<HTMLElement>('[data-cell="search"] button')
      ?.focus({ preventScroll: true });
  }

  return (
    <SearchField
      takesFocus
      label={label}
      placeholder={placeholder}
      query={query}
      onQuery={onQuery}
      onKeyDown={onKeyDown}
    />
  );
}
