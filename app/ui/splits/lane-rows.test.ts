import { expect, test } from 'vitest';
import type { SplitPartView } from '../../../common/records/split.ts';
import { laneRows } from './lane-rows.ts';

/** In seconds; a part without an end still runs. */
const part = (idx: number, start?: number, end?: number) =>
  ({
    idx,
    status: start === undefined ? 'pending' : end === undefined ? 'running' : 'done',
    startedAt: start && start * 1000,
    endedAt: end && end * 1000,
  }) as SplitPartView;

/** Each band as its lanes: "1*" for a part's first, "1." for the one in which it ends. */
function bands(...parts: SplitPartView[]) {
  const { rows, waiting } = laneRows(parts);
  const shown = rows.map((lanes) =>
    lanes.map(({ part: { idx }, first, ends }) => `${idx}${first ? '*' : ''}${ends ? '.' : ''}`).join(' '),
  );
  return [...shown, ...waiting.map(({ idx }) => `waits ${idx}`)];
}

test.each([
  [
    'parts that start within two seconds stand side by side',
    [part(2, 11.5), part(1, 10), part(3, 13)],
    ['1* 2*', '1 2 3*'],
  ],
  ['an end opens a band', [part(1, 10, 20), part(2, 10), part(3)], ['1*. 2*', '2', 'waits 3']],
  ['a part that failed at once is seen', [part(1, 10), part(2, 11, 11)], ['1* 2*.', '1']],
  ['a pause between parts makes no band', [part(1, 10, 20), part(2, 30, 40)], ['1*.', '2*.']],
])('%s', (_, parts, shown) => expect(bands(...parts)).toEqual(shown));

test('a step stands in the band in which it was made', () => {
  const lanes = laneRows([part(1, 10), part(2, 10, 20)]).rows.flat();
  expect(lanes.map(({ part: { idx }, from, to }) => [idx, from, to])).toEqual([
    [1, 0, 20_000],
    [2, 0, Infinity],
    [1, 20_000, Infinity],
  ]);
});
