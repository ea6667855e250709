import type { SplitPartView } from '../../../common/records/split.ts';
import { hasEnded } from '../../../common/records/split.ts';

/** A stretch of one part's work, beside those of the parts that ran at the same time. */
export interface Lane {
  part: SplitPartView;
  first: boolean;
  /** The part ends at the foot of this lane. */
  ends: boolean;
  /** The steps made in this time stand in the lane. */
  from: number;
  to: number;
}

/** Parts that start this close together stand side by side. */
const togetherMs = 2000;

/** Bands of lanes, one under the other on a common time line. A new band begins when a part starts or ends. */
export function laneRows(parts: readonly SplitPartView[]): { rows: Lane[][]; waiting: SplitPartView[] } {
  const timed = parts
    .toSorted((a, b) => a.idx - b.idx)
    .map((part) => {
      const { startedAt: start = part.run?.startedAt, endedAt = part.run?.endedAt } = part;
      // Even a part that ended at once is seen.
      const end = start !== undefined && hasEnded(part) ? Math.max(start + 1, endedAt ?? start) : undefined;
      return { part, start, end };
    });
  const begun = timed.flatMap(({ start, ...rest }) => (start === undefined ? [] : { start, ...rest }));
  const bands = bandStarts(begun);
  const seen = new Map<SplitPartView, Lane>();
  const rows = bands.map((bandStart, index) => {
    const bandEnd = bands[index + 1] ?? Infinity;
    return begun
      .filter(({ start, end = Infinity }) => start <= bandStart + togetherMs && end > bandStart && start < bandEnd)
      .map(({ part, end }) => {
        const above = seen.get(part);
        if (above) above.to = bandStart;
        const lane = { part, first: !above, ends: end === bandEnd, from: above ? bandStart : 0, to: Infinity };
        seen.set(part, lane);
        return lane;
      });
  });
  return {
    rows: rows.filter(({ length }) => length > 0),
    waiting: timed.flatMap(({ part, start }) => (start === undefined ? part : [])),
  };
}

function bandStarts(parts: readonly { start: number; end?: number }[]): number[] {
  const ends = new Set(parts.flatMap(({ end }) => end ?? []));
  const times = [...new Set([...parts.map(({ start }) => start), ...ends])].sort((a, b) => a - b);
  const bands: number[] = [];
  for (const time of times) if (ends.has(time) || time > (bands.at(-1) ?? -Infinity) + togetherMs) bands.push(time);
  return bands;
}
