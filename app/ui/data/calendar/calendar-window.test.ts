import { expect, test } from 'vitest';
import { newId } from '../../../../common/ids.ts';
import { dayWindow, withEventChanges } from './calendar-window.ts';

const event = (id: string, startAt: number, ownerId = 'human') => ({ id, ownerId, startAt, endAt: startAt + 10 });
const shown = { from: 100, to: 200, events: [event('a', 150)] };

test.each([
  ['an agent’s event enters in order', event('b', 95, '1.1.5'), ['b', 'a']],
  ['one that ends as the window begins stays out', event('b', 90), ['a']],
  ['a colleague’s stays out', event('b', 120, newId('per')), ['a']],
  ['a room’s stays out', event('b', 120, 'room:attic'), ['a']],
  ['one that moved away leaves', event('a', 200), []],
])('%s', (_, changed, ids) => {
  const next = withEventChanges(shown, new Map([[changed.id, changed]]));
  expect(next.events.map(({ id }) => id)).toEqual(ids);
  expect(next === shown).toBe(ids.join() === 'a');
});

test('the day on which the clocks go forward is an hour short', () => {
  const { from, to } = dayWindow('2026-03-29', 'Europe/Berlin');
  expect([new Date(from).toISOString(), new Date(to).toISOString()]).toEqual([
    '2026-03-28T23:00:00.000Z',
    '2026-03-29T22:00:00.000Z',
  ]);
});
