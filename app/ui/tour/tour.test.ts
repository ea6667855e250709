import { expect, test } from 'vitest';
import { desktopLayout, phoneLayout } from './film/tour-layout.ts';
import { makeTour } from './film/tour-state.ts';
import { placeTipBubble } from './spotlight/place-tip-bubble.ts';

test.each([
  ['desktop', desktopLayout, true, ['Press to freeze', 'Paint', 'Talk or type', 'Send', 'Bubble']],
  ['phone', phoneLayout, false, ['Press to freeze', 'Paint', 'Talk or type', 'Send']],
])('in the %s film the pointer presses what the captions speak of', (_, layout, bubble, chapters) => {
  const tour = makeTour(layout, bubble);
  const frames = Array.from({ length: tour.duration / 20 }, (_, n) => tour.stateAt(n * 20));
  expect(tour.chapters.map(({ title }) => title)).toEqual(chapters);
  expect([...new Set(frames.flatMap(({ pressed, hot }) => (pressed && hot) || []))]).toEqual(['cell', 'mic', 'send']);
  expect(frames.filter(({ paintTip }) => paintTip).every(({ pressed, frozen }) => pressed && frozen.on)).toBe(true);
  expect(tour.stateAt(1e9)).toMatchObject({ t: tour.duration, caption: '', end: { on: true }, words: 8 });
  expect(tour.stateAt(Number.NaN)).toMatchObject({ t: 0, pointer: layout.start, paint: 0 });
});

const lastMessage = { left: 400, top: 560, width: 700, height: 150 };

test.each([
  ['below a control at the top', 10, 1280, undefined, { kind: 'below', top: 62 }],
  ['above one at the bottom', 740, 1280, undefined, { kind: 'above', top: 608 }],
  ['off the last message', 740, 1280, lastMessage, { kind: 'foot', left: 68 }],
  ['as a sheet away from the control in a narrow window', 740, 500, undefined, { kind: 'sheet', top: true }],
])('a tip stands %s', (_, top, width, clear, placement) => {
  const ring = { left: 440, top, width: 40, height: 40 };
  expect(placeTipBubble(ring, { width: 320, height: 120 }, { width, height: 800 }, clear)).toMatchObject(placement);
});
