import { expect, test } from 'vitest';
import { timeForRuns } from '../../tests/support/time-for-runs.ts';
import { playCallers } from './random-callers.test-support.ts';

// For a long run: RUNS=500 FIRST_RUN=100 npx vitest run --project modules runtime/visibility/random-callers
const [count, first] = [Number(process.env.RUNS ?? 1), Number(process.env.FIRST_RUN ?? 1)];

test.each(Array.from({ length: count }, (_, at) => first + at))(
  'run %i: whatever a colleague calls, and their agent for them, tells and changes nothing that is the owner’s alone',
  async (seed) => expect(await playCallers(seed)).toEqual([]),
  timeForRuns(1),
);
