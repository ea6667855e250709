import { expect, test } from 'vitest';
import { nextTodoRepeat } from '../schedules/next-fire.ts';
import { asksForRepeat } from '../time/phrases/is-repeated.ts';
import { type RepeatPreset, repeatPresetSpec, repeatPresets, simplePreset, todoRepeats } from './todo-repeat.ts';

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

/** Not every month has such a day, and none of the times may be left out. */
const afterThe31st: Record<RepeatPreset, string[]> = {
  daily: ['2026-02-01', '2026-02-02', '2026-02-03'],
  weekdays: ['2026-02-02', '2026-02-03', '2026-02-04'],
  weekly: ['2026-02-07', '2026-02-14', '2026-02-21'],
};

test.each(repeatPresets)('what is due on 31 January and repeats %s misses no time', (preset) => {
  let at = Date.UTC(2026, 0, 31, 9);
  const spec = repeatPresetSpec(preset, at, 'UTC');
  const days = afterThe31st[preset].map(() => {
    at = nextTodoRepeat(spec, at, at);
    return new Date(at).toISOString();
  });
  expect(days).toEqual(afterThe31st[preset].map((day) => `${day}T09:00:00.000Z`));
});
