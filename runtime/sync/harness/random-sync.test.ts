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

test('whatever a PC did before and after its data was set back, all end alike', async () => {
  const edit = (pc: number): Step => ['edit task', pc, 0, 0, 0];
  const remove = (pc: number): Step => ['remove task', pc, 0, 0, 0];
  const [add, editOther]: Step[] = [
    ['task', 0, 0, 0, 1],
    ['edit task', 0, 1, 0, 0],
  ];
  const linkUp = (pc: number, to: number) => [
    ['link', pc, to, 0, 0] as Step,
    ...Array.from({ length: 25 }, (): Step => ['call', pc, 0, 0, 0]),
  ];
  const company = new RandomCompany();
  const faults: string[] = [];
  for (const lost of [edit(0), remove(0), add as Step])
    for (const there of [[], [edit(1)], [remove(1)]])
      for (const again of [edit(0), editOther as Step, remove(0), add as Step]) {
        const before = [add, add, ...linkUp(0, 1), ...linkUp(0, 2)] as Step[];
        // One of the others knows only what is lost, and the third only what was done instead.
        const apart: Step[] = [
          ['save', 0, 0, 0, 0],
          lost,
          ['flush', 0, 0, 0, 0],
          ...there,
          ['set back', 0, 0, 0, 0],
          again,
        ];
        const cut: Step = ['kill', 2, 0, 0, 0];
        const steps = [...before, cut, ...apart, ...linkUp(0, 2), cut];
        const fault = await company.play({ pcs: 3, steps, looks: 1000 });
        if (fault) faults.push(`${fault}:\n${company.story.join('\n')}`);
      }
  expect(faults).toEqual([]);
});
