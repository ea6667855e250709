import { expect, test } from 'vitest';
import { LastWords } from './last-words.ts';

test.each([
  ['starting\nTypeError: x is not a function\n  at y', 'TypeError: x is not a function'],
  ['\u001b[31mhello\u0007 there', '[31mhello there'],
  ['401 for Authorization: Bearer abc.def, stop', '401 for Authorization: [hidden] [hidden], stop'],
  ['{"clientSecret": "two words", "n": 1}', '{"clientSecret": [hidden], "n": 1}'],
  ['key sk_live_0123456789abcdefghij refused', 'key [hidden] refused'],
  ['login of sam with swordfish-2 failed', 'login of sam with [hidden] failed'],
  ['MIIB first line\nerror near second/line', 'error near [hidden]'],
  [`${'x'.repeat(3000)}\n${'y'.repeat(200)}`, `${'y'.repeat(160)}…`],
])('%j is told as %j', (written, line) => {
  const words = new LastWords(['swordfish', 'swordfish-2', 'first/line\nsecond/line', 'sam']);
  for (const piece of written.match(/.{1,700}/gs) ?? []) words.add(piece);
  expect(words.line()).toBe(line);
});
