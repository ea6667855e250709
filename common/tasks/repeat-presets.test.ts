import { expect, test } from 'vitest';
import { simplePreset } from './repeat-presets.ts';

const times = ['09:00'];

test.each([
  ['weekly', 'weekly'],
  ['monthly', undefined],
  [{ times }, 'daily'],
  [{ times, days: [1, 2, 3, 4, 5] }, 'weekdays'],
  [{ times, days: [0] }, 'weekly'],
  [{ times, days: [1, 3] }, undefined],
  [{ times: ['09:00', '10:00'] }, undefined],
  [{ times, until: 1 }, undefined],
])('%j amounts to %s', (repeat, preset) => {
  expect(simplePreset(repeat)).toBe(preset);
});
