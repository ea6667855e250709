import { expect, test } from 'vitest';
import { randomNumbers } from '../support/random-numbers.ts';
import { Life } from './life.ts';

// For a long run: RUNS=2000
const lives = Number(process.env.RUNS ?? 60);

test('whatever breaks while somebody speaks, all they said is there once, and was paid for once', async () => {
  for (let seed = 1; seed <= lives; seed++) {
    const life = new Life(randomNumbers(seed * 7919));
    expect(await life.run(), `life ${seed}:\n${life.log.join('\n')}`).toEqual([]);
  }
});
