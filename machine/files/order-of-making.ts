import { readdirSync } from 'node:fs';
import { attempt } from '../../common/attempt.ts';

/**
 * Copies that are told apart by age. One that was made while the clock was ahead would count as the newest until that date,
 * so whatever is made after it says so.
 */
export interface Made {
  createdAt: number;
  /** Stands for the date where that says nothing. */
  order?: number;
}

export function newestFirst(a: Made, b: Made): number {
  return orderOf(b) - orderOf(a);
}

/** For the next one; nothing where its date is enough. */
export function orderAfter(earlier: readonly Made[], now: number): { order?: number } {
  const newest = Math.max(0, ...earlier.map(orderOf));
  return newest < now ? {} : { order: newest + 1 };
}

function orderOf({ createdAt, order = createdAt }: Made): number {
  return order;
}

const byNumbers = new Intl.Collator('en', { numeric: true });

/** The names in the folder that begin so and go on with a date, in the order in which they were given. */
export function datedNames(folder: string, start: string): string[] {
  return (attempt(() => readdirSync(folder)) ?? []).filter((name) => name.startsWith(start)).sort(byNumbers.compare);
}

/** A free one for now, which comes last among them. */
export function nextDatedName(folder: string, start: string, stamp: string): string {
  const newest = datedNames(folder, start).at(-1);
  const name = start + stamp;
  if (newest === undefined || byNumbers.compare(newest, name) < 0) return name;
  const [, dated = newest, nth = '1'] = /^(.*-\d{6})-(\d+)$/.exec(newest) ?? [];
  return `${dated}-${Number(nth) + 1}`;
}
