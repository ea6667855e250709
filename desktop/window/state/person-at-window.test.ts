import { expect, test } from 'vitest';
import type { WindowUse } from '../../../common/desktop/window-use.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import { ManualClock } from '../../../tests/support/manual-clock.ts';
import type { Power } from '../../platform/services.ts';
import { PersonAtWindow } from './person-at-window.ts';

test('a person is at the focused window until two minutes after their last touch, or until they lock the screen', () => {
  const clock = new ManualClock();
  const window = { isFocused: true };
  const told: WindowUse[] = [];
  let power: Parameters<Power['onEvent']>[0] = () => {};
  const person = new PersonAtWindow({
    window,
    clock,
    tell: (use) => void told.push(use),
    power: {
      onEvent(listener) {
        power = listener;
        return () => {};
      },
    },
  });
  // It has opened by itself, after an update perhaps.
  expect(person.isHere).toBe(false);
  person.usedPage();
  expect(told).toEqual([{ focused: true, usedAt: clock.now() }]);
  clock.advance(2 * minuteMs - 1);
  expect(person.isHere).toBe(true);
  clock.advance(1);
  expect(person.isHere).toBe(false);

  told.length = 0;
  for (let moves = 0; moves < 20; moves++) {
    person.usedWebsite();
    clock.advance(secondMs / 10);
  }
  expect([person.isHere, told.length]).toEqual([true, 2]);
  power('lock');
  expect([person.isHere, told.at(-1)?.focused]).toEqual([false, false]);
  power('unlock');
  expect([person.isHere, told.at(-1)?.focused]).toEqual([true, true]);
  window.isFocused = false;
  person.focusMayChange();
  expect([person.isHere, told.at(-1)?.focused]).toEqual([false, false]);
});
