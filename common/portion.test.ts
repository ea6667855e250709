import { expect, test } from 'vitest';
import { endsPortion, type MaskedText, textFrom, textPortion } from './portion.ts';

test('portions say how much is left, cut no number in two, and make up the whole text', () => {
  const text =
    Array.from({ length: 300 }, (_, n) => `Rent ${n}: ${1000 + n} €${n % 7 ? ' ' : '\n'}`).join('') + '😀'.repeat(300);
  let read = '';
  for (let offset: number | undefined = 0; offset !== undefined; ) {
    const part = textFrom(text as MaskedText, offset, 401);
    const [note = '', left, next] = /\n\[… (\d+) characters are left; I go on with offset (\d+)\]$/.exec(part) ?? [];
    read += part.slice(0, part.length - note.length);
    expect(read.length + Number(left ?? 0)).toBe(text.length);
    expect(read).not.toMatch(/: \d{1,3}$/);
    offset = next === undefined ? undefined : Number(next);
  }
  expect(read).toBe(text);
  expect(textFrom('short' as MaskedText, 5, 401)).toBe('[There are only 5 characters.]');
  expect(textPortion('short', 5, () => 'more')).toBe('short');
  expect(endsPortion('0123456789', [2, 3], (left) => `${left} left`)).toBe('01\n[… 5 left]\n789');
  expect(endsPortion('0123456789', [0, 3], (left) => `${left} left`)).toBe('[… 7 left]\n789');
});
