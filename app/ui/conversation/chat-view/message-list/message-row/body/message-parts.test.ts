import { expect, test } from 'vitest';
import { closeOpenMarks, messageParts } from './message-parts.ts';

test.each([
  ['so **bold', 'so **bold**'],
  ['~~gone ', '~~gone~~'],
  ['run `a ** b', 'run `a ** b`'],
  ['**see [the plan](https://x', '**see**'],
  ['**earlier\n\nnow [done](x)', '**earlier\n\nnow [done](x)'],
])('%j shows as %j while it is written', (text, shown) => {
  expect(closeOpenMarks(text)).toBe(shown);
});

test('finished parts stay the same objects as the text grows and ends', () => {
  const start = 'Intro\n```js\ncode\n```\nand **th';
  const early = messageParts({ body: start, kind: 'text', state: 'streaming' }, []);
  const final = messageParts({ body: `${start}en** more`, kind: 'text', state: 'final' }, early);
  expect(early.at(-1)).toMatchObject({ text: expect.stringMatching(/\*\*th\*\*$/) });
  expect(final.map((part, index) => part === early[index])).toEqual([true, true, false]);
});
