import { clamp } from '../../../../common/clamp.ts';

/** In minutes since local midnight. */
export interface Span {
  start: number;
  end: number;
}

export const dayMinutes = 1440;
const minBlockMinutes = 30;
export const hourHeight = 48;
const dragStepMinutes = 15;
const markHeight = 18;

export function minutesToPx(minutes: number): number {
  return (minutes / 60) * hourHeight;
}

/** Items that overlap, directly or through others, share the width. */
export function layoutLanes<Item extends Span>(items: readonly Item[]): { item: Item; lane: number; lanes: number }[] {
  let laneEnds: number[] = [];
  return items
    .toSorted((a, b) => a.start - b.start || b.end - a.end)
    .map((item) => {
      if (laneEnds.every((end) => end <= item.start)) laneEnds = [];
      const free = laneEnds.findIndex((end) => end <= item.start);
      const lane = free < 0 ? laneEnds.length : free;
      laneEnds[lane] = Math.max(item.end, item.start + minBlockMinutes);
      return { item, lane, cluster: laneEnds };
    })
    .map(({ item, lane, cluster }) => ({ item, lane, lanes: cluster.length }));
}

/** Where a block that was dragged so far starts: on the grid's step, and within its day. */
export function dropStart({ start }: Span, dy: number): number {
  const snapped = Math.round((start + (dy / hourHeight) * 60) / dragStepMinutes) * dragStepMinutes;
  return clamp(snapped, 0, dayMinutes - dragStepMinutes);
}

/** The top of each mark, in the order of their times; one that would cover another moves below it. */
export function placeMarks(marks: readonly Span[]): number[] {
  let free = 0;
  return marks.map(({ start }) => {
    const top = Math.max(free, minutesToPx(start));
    free = top + markHeight;
    return top;
  });
}
