import { asNumber, asObject, isPlainObject, type JsonObject } from '../../../../common/json.ts';
import { maxRuns, soundEntry, type WireEntry } from './wire-entry.ts';

export type Entries = ReadonlyMap<string, WireEntry>;

/** What makes `after` of `before`, a step for each turn. */
export function changesBetween(before: Entries, after: Entries): JsonObject[] {
  const told = [...after].flatMap(([id, entry]): JsonObject[] => {
    const old = before.get(id);
    if (!old) return [{ a: entry }];
    const changed = Object.entries(entry).filter(([key, value]) => JSON.stringify(old[key]) !== JSON.stringify(value));
    const gone = Object.keys(old).filter((key) => !(key in entry));
    const d = Object.fromEntries([...changed, ...gone.map((key) => [key, null] as const)]);
    return Object.keys(d).length > 0 ? [{ i: id, d }] : [];
  });
  return [...told, ...[...before.keys()].filter((id) => !after.has(id)).map((id) => ({ e: id }))];
}

/** Takes numbered changes as far as they follow each other. `isWhole`: none was missing or out of place. */
export function takeChanges(
  before: Entries,
  last: number,
  changes: readonly unknown[],
): { entries: Entries; s: number; isWhole: boolean } {
  const entries = new Map(before);
  let s = last;
  for (const change of changes) {
    const number = asNumber(asObject(change).s);
    if (!isPlainObject(change) || number === undefined || number <= s) continue;
    if (number !== s + 1 || !takeChange(entries, change)) return { entries, s, isWhole: false };
    s = number;
  }
  return { entries, s, isWhole: true };
}

function takeChange(entries: Map<string, WireEntry>, { a, e, i, d }: JsonObject): boolean {
  if (a !== undefined) {
    const entry = soundEntry(a);
    if (!entry || (entries.size >= maxRuns && !entries.has(entry.i))) return false;
    entries.set(entry.i, entry);
    return true;
  }
  if (typeof e === 'string') {
    entries.delete(e);
    return true;
  }
  const old = typeof i === 'string' ? entries.get(i) : undefined;
  if (!old || !isPlainObject(d)) return false;
  const merged = soundEntry(Object.fromEntries(Object.entries({ ...old, ...d }).filter(([, value]) => value !== null)));
  if (merged?.i !== old.i) return false;
  entries.set(old.i, merged);
  return true;
}
