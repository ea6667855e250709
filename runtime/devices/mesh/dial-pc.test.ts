import { expect, test } from 'vitest';
import { dayMs, hourMs, minuteMs } from '../../../common/time/durations.ts';
import { testDevice } from '../../../tests/support/numbered-pc.ts';
import { unreachable } from './dial-pc.ts';

test.each([
  [undefined, 'not seen yet'],
  [59_999, 'last seen just now'],
  [59 * minuteMs, 'last seen 59 min ago'],
  [hourMs, 'last seen 1 hour ago'],
  [dayMs, 'last seen 1 day ago'],
])('a PC that was seen %s ms ago is called %s', (ago, seen) => {
  const now = 100 * dayMs;
  const device = testDevice('Attic', { lastSeenAt: ago && now - ago });
  expect(unreachable(device, now).message).toBe(`Attic is not reachable (${seen}).`);
});
