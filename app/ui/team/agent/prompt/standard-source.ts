import type { TextEntry } from '../../../../../common/records/text-entry.ts';

/** Where a standard text comes from. Nothing for a copy of it. */
export function standardSource({ level, from, v }: TextEntry): string | undefined {
  if (level !== 'standard' || !from) return undefined;
  return `${from === 'feed' ? "From Tamsel's updates on GitHub" : 'Tamsel standard'}${v === undefined ? '' : `, version ${v}`}`;
}
