import { expect, test } from 'vitest';
import { cueAt } from './voice-over-stage.tsx';

const cues = [
  { text: 'one', start: 1, end: 3 },
  { text: 'two', start: 2.8, end: 5 },
  { text: 'three', start: 7, end: 8 },
];

test.each([
  [0.5, undefined, 0, 'one'],
  [2, 'one', 0.5, 'two'],
  [2.9, 'two', 0.045, 'three'],
  [5, undefined, 0, 'three'],
  [7.5, 'three', 0.5, undefined],
])('the line to speak at %d s', (time, line, share, following) => {
  const { current, next, share: over } = cueAt(cues, time);
  expect([current?.text, over, next?.text]).toEqual([line, expect.closeTo(share, 2), following]);
});
