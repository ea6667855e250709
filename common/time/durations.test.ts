import { expect, test } from 'vitest';
import { dayMs, hourMs, lengthText, minuteMs, secondMs } from './durations.ts';

test('a length is told in minutes and what is larger, and in seconds only when there is nothing else', () => {
  const lengths = [0, 59 * secondMs, minuteMs + secondMs, 2 * hourMs, dayMs + hourMs + 5 * minuteMs];
  expect(lengths.map((ms) => lengthText(ms))).toEqual(['0 s', '59 s', '1 min', '2 h', '25 h 5 min']);
  expect(lengthText(lengths[4]!, { inDays: true })).toBe('1 d 1 h 5 min');
});
