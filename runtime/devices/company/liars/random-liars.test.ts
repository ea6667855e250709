import { expect, test } from 'vitest';
import { tempFolder } from '../../../../tests/support/temp-folder.ts';
import { timeForRuns } from '../../../../tests/support/time-for-runs.ts';
import { shrink } from '../../../sync/harness/shrink.test-support.ts';
import { play, randomScript } from './play.test-support.ts';

// For a long run: COMPANIES=4000 FIRST_COMPANY=1000 npx vitest run --project modules runtime/devices/company/liars
const [count, first] = [Number(process.env.COMPANIES ?? 12), Number(process.env.FIRST_COMPANY ?? 1)];

test(
  'whatever colleagues’ PCs and stolen devices say, each device stays whose it is, and nobody honest is shut out',
  async () => {
    const folder = tempFolder();
    const found = new Map<string, number[]>();
    for (let seed = first; seed < first + count; seed++)
      for (const fault of (await play(randomScript(seed), folder)).faults.keys())
        found.set(fault, [...(found.get(fault) ?? []), seed]);
    const stories: string[] = [];
    for (const [fault, seeds] of found) {
      const script = randomScript(seeds[0] as number);
      const isAlike = async (steps: typeof script.steps) =>
        (await play({ ...script, steps }, folder, fault)).faults.has(fault);
      const shortest = { ...script, steps: await shrink(script.steps, isAlike) };
      const { story, faults } = await play(shortest, folder, fault);
      const about = `${fault} in ${seeds.length} companies, such as ${seeds.slice(0, 5).join(', ')}`;
      stories.push(`${about}:\n${[...story, faults.get(fault)].join('\n')}`);
    }
    expect(stories.join('\n\n')).toBe('');
  },
  timeForRuns(count),
);
