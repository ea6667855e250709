import { expect, test } from 'vitest';
import type { Part } from '../../../../common/list-part.ts';
import { randomNumbers } from '../../../../tests/support/random-numbers.ts';
import { allOf } from './first-of.ts';

test('whatever leaves or joins a list between two of its parts, what stays in it is read', async () => {
  for (let seed = 1; seed <= 2000; seed++) {
    const upTo = randomNumbers(seed);
    let list = Array.from({ length: upTo(60) }, (_, n) => n);
    const stay = new Set(list);
    const limit = 2 + upTo(12);
    let changes = upTo(4);
    const read = async ({ skip = 0, limit: asked }: Part) => {
      const part = list.slice(skip, skip + asked);
      if (changes-- > 0) {
        const [from, gone] = [upTo(list.length), upTo(2 * limit)];
        for (const item of list.slice(from, from + gone)) stay.delete(item);
        const joined = Array.from({ length: upTo(limit) }, (_, n) => 1000 * (changes + 2) + n);
        list = [...joined, ...list.filter((_, place) => place < from || place >= from + gone)];
      }
      return part;
    };
    const found = new Set(await allOf(read, limit, String));
    expect([seed, [...stay].filter((item) => !found.has(item))]).toEqual([seed, []]);
  }
});
