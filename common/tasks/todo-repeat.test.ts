import { expect, test } from 'vitest';
import { asksForRepeat } from '../time/phrases/is-repeated.ts';
import { repeatPresetSpec, repeatPresets, simplePreset, todoRepeats } from './todo-repeat.ts';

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

test.each(repeatPresets)('what repeats %s is known as that later', (preset) => {
  expect(simplePreset(repeatPresetSpec(preset, Date.UTC(2026, 2, 4), 'UTC'))).toBe(preset);
});

test.each(repeatPresets)('a line that asks for it %s is known to ask for a repeat', (preset) => {
  expect(asksForRepeat(`Water the plants ${todoRepeats[preset].how}`)).toBe(true);
});
