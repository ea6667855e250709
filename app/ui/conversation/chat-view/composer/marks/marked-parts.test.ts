import { expect, test } from 'vitest';
import { markedParts } from './marked-parts.ts';

test.each<{ text: string; marks: [number, number][]; parts: string }>([
  { text: 'the old laundry\n', marks: [[8, 15]], parts: 'the old |<0 laundry>|\n ' },
  {
    text: 'one two three',
    marks: [
      [0, 7],
      [4, 7],
      [7, 7],
      [8, 20],
      [8, 13],
    ],
    parts: '|<0 one two>| |<4 three>|',
  },
])('marks the words of "$text"', ({ text, marks, parts }) => {
  const marked = markedParts(
    text,
    marks.map(([start, end]) => ({ start, end })),
  );
  expect(marked.map(({ text, mark }) => (mark === undefined ? text : `<${mark} ${text}>`)).join('|')).toBe(parts);
});
