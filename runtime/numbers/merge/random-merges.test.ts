import { test } from 'vitest';
import { timeForRuns } from '../../../tests/support/time-for-runs.ts';
import { playRandomCompany } from './random-company.test-support.ts';

// For a long run: COMPANIES=20000 FIRST_COMPANY=1000 npx vitest run --project modules runtime/numbers/merge/random-merges
const [count, first] = [Number(process.env.COMPANIES ?? 60), Number(process.env.FIRST_COMPANY ?? 1)];

test(
  'PCs that merge their numbers in any order, with cuts, agree and have every record once',
  async () => {
    for (let seed = first; seed < first + count; seed++) await playRandomCompany(seed);
  },
  timeForRuns(count),
);
