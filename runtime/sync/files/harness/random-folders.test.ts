import { expect, test } from 'vitest';
import { databaseAt } from '../../../../tests/support/database-at.ts';
import { timeForRuns } from '../../../../tests/support/time-for-runs.ts';
import { playFolder, randomScript, scriptOf } from './random-folder.test-support.ts';

/** OSTREL_FOLDER_RUNS=from-to plays many more. */
const [from = 0, to = 40] = (process.env.OSTREL_FOLDER_RUNS ?? '').split('-').filter(Boolean).map(Number);

test.each([{ joins: false }, { joins: true }])(
  'whatever happens to PCs, links, clocks and disks, files end alike and no edit is lost: %j',
  async ({ joins }) => {
    const databases = [databaseAt(), databaseAt(), databaseAt()];
    const faults: string[] = [];
    for (let seed = from; seed < to; seed++) {
      // No text that is joined has a twin on a disk where case doesn't count.
      const script = { ...randomScript(seed), ...(joins && { joins, caseless: [] }) };
      const fault = await playFolder(script, databases).catch((error) => `threw ${error}`);
      if (fault) faults.push(`${seed}: ${fault}`);
    }
    expect(faults).toEqual([]);
  },
  timeForRuns(to - from),
);

test.each([
  ['written over', 'edit'],
  ['deleted', 'delete'],
])('a text that was %s stays away when that of another PC took its place and is deleted', async (_, what) => {
  const apart = `1 edit a, 1 up 2, 1 cut 2, 2 ${what} a, 2 watch, 3 edit a, 3 watch`;
  const script = scriptOf(`${apart}, 2 up 3, 2 delete a`);
  expect(await playFolder(script, [databaseAt(), databaseAt(), databaseAt()])).toBeUndefined();
});

test('what was written after the program ended between a file and its note is not taken for an older copy', async () => {
  const script = scriptOf('1 edit a, 2 edit a, 2 die, 1 up 2, 2 edit a');
  expect(await playFolder(script, [databaseAt(), databaseAt(), databaseAt()])).toBeUndefined();
});
