import { expect, test } from 'vitest';
import { matchRanges } from '../../../common/text/match-ranges.ts';
import { typedClock } from './fields/typed-clock.ts';
import { type Placement, placePopover } from './layers/place-popover.ts';
import { placeList } from './select/place-list.ts';
import { selectKeyStep, TypeAhead, typeAheadMatch } from './select/select-keys.ts';

const viewport = { width: 800, height: 600 };
const box = (left: number, top: number) => ({ left, top, width: 40, height: 20, right: left + 40, bottom: top + 20 });

test.each<[string, Placement, number, number, number, object]>([
  ['under its anchor', 'bottom-start', 100, 100, 100, { left: 100, top: 128 }],
  ['by its right edge', 'bottom-end', 300, 100, 100, { left: 140, top: 128 }],
  ['beside, by its bottom', 'right-end', 100, 300, 100, { left: 148, top: 220 }],
  ['flipped up', 'bottom-start', 780, 550, 100, { left: 592, top: 442 }],
  ['flipped down', 'top-start', 100, 50, 100, { left: 100, top: 78 }],
  ['without room on either side', 'bottom-start', 100, 300, 400, { left: 100, top: 192 }],
])('a popover stands %s', (_, placement, x, y, height, place) => {
  expect(placePopover(placement, box(x, y), box(x, y), { width: 200, height }, viewport)).toEqual(place);
});

test('a long list near the bottom opens above its button', () => {
  expect(placeList(box(700, 500), { width: 200, height: 640 }, viewport)).toEqual({
    left: 592,
    top: 176,
    maxHeight: 320,
    above: true,
  });
});

test.each([
  [false, { key: 'ArrowUp', altKey: true }, { state: { open: true, active: 2 }, commit: false, handled: true }],
  [false, { key: 'Escape' }, { handled: false }],
  [true, { key: 'ArrowUp', altKey: true }, { state: { open: false, active: 1 }, commit: true, handled: true }],
  [true, { key: 'Tab' }, { commit: true, handled: false }],
  [true, { key: 'PageDown' }, { state: { open: true, active: 3 } }],
])('a select that is open: %s takes %o', (open, key, step) => {
  expect(selectKeyStep({ open, active: open ? 1 : -1 }, key, 4, 2)).toMatchObject(step);
});

test('type-ahead walks by one letter, finds by several, and starts again after a pause', () => {
  const labels = ['Apple', 'Banana', 'Blueberry', 'Éclair'];
  const typed = new TypeAhead();
  let at = 0;
  const press = (key: string, now: number) => labels[(at = typeAheadMatch(labels, typed.push(key, now), at))];
  expect([press('b', 0), press('b', 100), press('b', 200)]).toEqual(['Banana', 'Blueberry', 'Banana']);
  expect([press('e', 900), press('b', 2000), press('l', 2100)]).toEqual(['Éclair', 'Banana', 'Blueberry']);
});

test.each([
  ['Close settings', 'se', ['6-8']],
  ['Closed', 'se lo o', ['1-5']],
  ['İ C++ notes', 'c++', ['2-5']],
  ['Łódź, İpek', 'lodz ipek', ['0-4', '6-10']],
  ['明天的会议', '会议', ['3-5']],
])('in %s the query %s is marked', (text, query, ranges) => {
  expect(matchRanges(text, query).map((range) => range.join('-'))).toEqual(ranges);
});

test.each([
  ['8', '08:00'],
  ['8:30', '08:30'],
  [' 0830 ', '08:30'],
  ['23.59', '23:59'],
  ['24', undefined],
  ['8:3', undefined],
  ['8:60', undefined],
  ['', undefined],
])('typed as a time of day, %j is %j', (typed, clock) => expect(typedClock(typed)).toBe(clock));
