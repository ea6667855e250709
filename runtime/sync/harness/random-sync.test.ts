import { expect, test } from 'vitest';
import { timeForRuns } from '../../../tests/support/time-for-runs.ts';
import { RandomCompany, randomScript, type Step, wholeRestoreScript } from './random-company.test-support.ts';
import { shrink } from './shrink.test-support.ts';

// For a long run: COMPANIES=20000 FIRST_COMPANY=1000 npx vitest run --project modules runtime/sync/harness
const [count, first] = [Number(process.env.COMPANIES ?? 60), Number(process.env.FIRST_COMPANY ?? 1)];

test.each([
  {
    made: randomScript,
    many: count,
    what: 'PCs that work apart, and meet with all kinds of trouble, end alike and lose no word',
  },
  { made: wholeRestoreScript, many: Math.ceil(count / 3), what: 'a company that was put back is there on all PCs' },
])(
  '$what',
  async ({ made, many }) => {
    const company = new RandomCompany();
    const faults = new Map<string, number[]>();
    for (let seed = first; seed < first + many; seed++) {
      const fault = await company.play(made(seed));
      if (fault) faults.set(fault, [...(faults.get(fault) ?? []), seed]);
    }
    if (faults.size === 0) return;
    const stories: string[] = [];
    for (const [fault, seeds] of faults) {
      const script = made(seeds[0] as number);
      const steps = await shrink(script.steps, async (steps) => (await company.play({ ...script, steps })) === fault);
      const shortest = { ...script, steps };
      await company.play(shortest);
      const about = `${fault}: ${seeds.length} companies, such as ${seeds.slice(0, 5).join(', ')}`;
      stories.push(`${about}. In ${shortest.steps.length} steps on ${shortest.pcs} PCs:\n${company.story.join('\n')}`);
    }
    throw new Error(stories.join('\n\n'));
  },
  timeForRuns(count),
);

test('a linked PC knows whose number a record carries before it gives that number to a PC that it meets', async () => {
  const steps: Step[] = [
    ['link', 22, 107, 67, 413],
    ['task', 584, 307, 37, 273],
    ['call', 222, 961, 14, 151],
    ['call', 254, 22, 768, 311],
    ['link', 585, 542, 85, 154],
    ['call', 602, 825, 233, 326],
    ['call', 542, 740, 712, 862],
    ['call', 277, 508, 58, 863],
    ['chat', 777, 271, 122, 559],
  ];
  expect(await new RandomCompany().play({ pcs: 4, steps, looks: 4 })).toBeUndefined();
});
