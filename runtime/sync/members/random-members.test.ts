import { expect, test } from 'vitest';
import { timeForRuns } from '../../../tests/support/time-for-runs.ts';
import { MembersPlay } from './play-members.test-support.ts';

// For a long run: COMPANIES=1000 FIRST_COMPANY=100 npx vitest run --project modules runtime/sync/members/random
const [count, first] = [Number(process.env.COMPANIES ?? 2), Number(process.env.FIRST_COMPANY ?? 1)];

test(
  'members get what their page shows and change what it lets them, whatever anybody does',
  async () => {
    const faults: string[] = [];
    for (let seed = first; seed < first + count; seed++) faults.push(...[(await MembersPlay.play(seed)) ?? []].flat());
    expect(faults.slice(0, 5)).toEqual([]);
  },
  timeForRuns(count),
);
