import { expect, test } from 'vitest';
import { timeForRuns } from '../../../tests/support/time-for-runs.ts';
import { MembersPlay } from './play-members.test-support.ts';

// For a long run: COMPANIES=1000 FIRST_COMPANY=100 npx vitest run --project modules runtime/sync/members/random
const [count, first] = [Number(process.env.COMPANIES ?? 2), Number(process.env.FIRST_COMPANY ?? 1)];

// Each is a test of its own, whose end closes its PCs: together they would fill the memory.
test.each(Array.from({ length: count }, (_, at) => first + at))(
  'company %i: members get what their page shows and change what it lets them, whatever anybody does',
  async (seed) => expect(await MembersPlay.play(seed)).toBeUndefined(),
  timeForRuns(1),
);
