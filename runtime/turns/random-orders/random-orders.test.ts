import { expect, test } from 'vitest';
import { timeForRuns } from '../../../tests/support/time-for-runs.ts';
import { OrdersPlay } from './play-orders.test-support.ts';

// For a long run: RUNS=1000 FIRST_RUN=100 npx vitest run --project modules runtime/turns/random-orders
// With READ_INTO=<folder>, it holds what each turn was given to read, by the ids in the story.
const [count, first] = [Number(process.env.RUNS ?? 2), Number(process.env.FIRST_RUN ?? 1)];

test.each(Array.from({ length: count }, (_, at) => first + at))(
  'company %i: what anybody orders is done once, or they see that it was not',
  async (seed) => expect(await OrdersPlay.play(seed)).toBeUndefined(),
  timeForRuns(1),
);
