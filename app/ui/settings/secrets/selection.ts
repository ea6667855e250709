import type { SecretEntry } from './secret-entries.ts';

/** What the person ticked or unticked since "All" or "None". An entry that arrives later follows the base. */
export interface SecretSelection {
  base: 'all' | 'none';
  ticks: ReadonlyMap<string, boolean>;
}

export function selectionOf(base: SecretSelection['base']): SecretSelection {
  return { base, ticks: new Map() };
}

/** What the app itself works with is selected only by hand. */
export function isSelected({ base, ticks }: SecretSelection, { id, usedByApp }: SecretEntry): boolean {
  return ticks.get(id) ?? (base === 'all' && !usedByApp);
}

export function withTick({ base, ticks }: SecretSelection, id: string, ticked: boolean): SecretSelection {
  return { base, ticks: new Map(ticks).set(id, ticked) };
}
