import { canonicalJson } from '../../../common/canonical-json.ts';
import { isGiven, ownValue } from '../../../common/json.ts';
import { compareText } from '../../../common/text/compare-text.ts';

/** A setting with the time of its last change. Null: it was taken back. */
export interface Dated {
  value: unknown;
  /** Below 0 for one from before the PCs knew each other: there the device that is in the company for longer counts. */
  at: number;
}

export type DatedValues = Record<string, Dated>;

const maxRemoved = 200;

export function isLater(a: Dated | undefined, b: Dated | undefined): boolean {
  if (!a || !b) return a !== undefined;
  return (a.at - b.at || compareText(canonicalJson(a.value), canonicalJson(b.value))) > 0;
}

/** Of each setting the later value, so that two PCs which changed different ones keep both. */
export function laterOf(a: DatedValues, b: DatedValues): DatedValues {
  const merged = Object.fromEntries(
    [...new Set([...Object.keys(a), ...Object.keys(b)])].map((name) => {
      const [one, other] = [ownValue(a, name), ownValue(b, name)] as [Dated | undefined, Dated | undefined];
      return [name, isLater(one, other) ? one : other];
    }),
  ) as DatedValues;
  return withoutOldRemovals(merged);
}

/** Whether a setting of `a` is newer than in `b`. */
export function addsTo(a: DatedValues, b: DatedValues): boolean {
  return Object.entries(a).some(([name, dated]) => isLater(dated, ownValue(b, name) as Dated | undefined));
}

export function isUnset(value: unknown): boolean {
  return !isGiven(value) || value === '' || (typeof value === 'object' && Object.keys(value as object).length === 0);
}

export function withoutOldRemovals(values: DatedValues): DatedValues {
  const removed = Object.entries(values).filter(([, { value }]) => value === null);
  if (removed.length <= maxRemoved) return values;
  const old = removed
    .sort(([, a], [, b]) => b.at - a.at)
    .slice(maxRemoved)
    .map(([name]) => name);
  return Object.fromEntries(Object.entries(values).filter(([name]) => !old.includes(name)));
}
