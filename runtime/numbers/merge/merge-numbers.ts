import { compareText } from '../../../common/text/compare-text.ts';
import { nextAfter, topOf } from '../../storage/numbers/next-number.ts';

export interface Numbered {
  /** The same text on both PCs for the same user or device. */
  id: string;
  n: number;
  addedAt: number;
}

/**
 * One number for every id of both lists: the elder keeps a number that two claim. The order of the two lists does
 * not matter, so two PCs agree without a further word.
 */
export function mergeNumbers(mine: Numbered[], theirs: Numbered[]): Map<string, number> {
  const claims = new Map<string, { addedAt: number; numbers: Set<number> }>();
  const claimants = new Map<number, Set<string>>();
  for (const { id, n, addedAt } of [...mine, ...theirs]) {
    const claim = claims.get(id) ?? { addedAt, numbers: new Set() };
    claims.set(id, { addedAt: Math.min(claim.addedAt, addedAt), numbers: claim.numbers.add(n) });
    claimants.set(n, (claimants.get(n) ?? new Set<string>()).add(id));
  }

  let top = topOf(claimants.keys());
  const next = () => (top = nextAfter(top, (n) => claimants.has(n)));
  const taken = new Set<number>();
  const merged = new Map<string, number>();
  const byAge = [...claims].sort(([a, first], [b, second]) => first.addedAt - second.addedAt || compareText(a, b));
  for (const [id, { numbers }] of byAge) {
    const free = [...numbers].filter((n) => !taken.has(n)).sort((a, b) => a - b);
    const n = free.find((candidate) => claimants.get(candidate)?.size === 1) ?? free[0] ?? next();
    taken.add(n);
    merged.set(id, n);
  }
  return merged;
}

/** The same where theirs stand: each keeps its number, and whoever is only in mine takes another if theirs have it. */
export function followNumbers(mine: Numbered[], theirs: Numbered[]): Map<string, number> {
  const merged = new Map(theirs.map(({ id, n }) => [id, n]));
  const taken = new Set(merged.values());
  const given = new Set([...mine, ...theirs].map(({ n }) => n));
  let top = topOf(given);
  const next = () => (top = nextAfter(top, (n) => given.has(n)));
  for (const { id, n } of mine) if (!merged.has(id)) merged.set(id, taken.has(n) ? next() : n);
  return merged;
}
