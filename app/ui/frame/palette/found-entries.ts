import type { PaletteEntry } from './rank-entries.ts';

export const foundAtOnce = 10;

export interface FoundEntries {
  entries: PaletteEntry[];
  waiting: boolean;
  error?: string;
}

/** With the row that brings more of them, when there are more. */
export function withMore(entries: PaletteEntry[], showMore: (() => unknown) | undefined): PaletteEntry[] {
  const last = entries.at(-1);
  if (!last || !showMore) return entries;
  const { group } = last;
  return [
    ...entries,
    { id: `more:${last.id}`, group, label: 'Show more', icon: 'caret-down', staysOpen: true, run: showMore },
  ];
}
