import { computed } from '@preact/signals';
import { expect, test } from 'vitest';
import { dayMs, minuteMs } from '../../../common/time/durations.ts';
import { minuteClock } from '../foundation/minute-clock.ts';
import { dayHeading, relativeTime } from './time-texts.ts';

test('what is shown of a time grows older by itself', () => {
  const at = Date.now();
  const shown = computed(() => [relativeTime(at), dayHeading(at)]);
  expect(shown.value).toEqual(['just now', 'Today']);
  minuteClock.value = at + dayMs + minuteMs;
  expect(shown.value).toEqual(['yesterday', 'Yesterday']);
});
