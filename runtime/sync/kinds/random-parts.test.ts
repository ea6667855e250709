import { expect, test } from 'vitest';
import { systemId } from '../../../common/ids.ts';
import { hourMs } from '../../../common/time/durations.ts';
import { randomNumbers } from '../../../tests/support/random-numbers.ts';
import { timeForRuns } from '../../../tests/support/time-for-runs.ts';
import { type TestPc, twoPcs } from './two-pcs.test-support.ts';

// For a long run: STORIES=500 FIRST_STORY=100 npx vitest run --project modules runtime/sync/kinds/random-parts
const [count, first] = [Number(process.env.STORIES ?? 3), Number(process.env.FIRST_STORY ?? 1)];

const login = 'sgr_login';
const fields = ['username', 'password'];

/** What may be changed by itself, and how it reads on a PC. */
const parts: Record<string, { read(pc: TestPc): unknown; write(pc: TestPc, word: string): unknown }> = {
  name: {
    read: ({ settings }) => settings.get().profile.name,
    write: ({ settings }, name) => settings.update({ profile: { name } }),
  },
  company: {
    read: ({ settings }) => settings.get().profile.company,
    write: ({ settings }, company) => settings.update({ profile: { company } }),
  },
  notes: {
    read: ({ settings }) => settings.get().profile.notes,
    write: ({ settings }, notes) => settings.update({ profile: { notes } }),
  },
  ...Object.fromEntries(
    ['one', 'two'].map((id) => [
      id,
      {
        read: ({ settings }: TestPc) => settings.get().providers?.[id]?.name,
        write: ({ settings }: TestPc, name: string) =>
          settings.update({ providers: { [id]: { name, url: 'https://ai.example.com/v1' } } }),
      },
    ]),
  ),
  label: {
    read: ({ secrets }) => secrets.store.group(login)?.label,
    write: ({ secrets }, label) => secrets.saveGroup({ id: login, label }),
  },
  ...Object.fromEntries(
    fields.map((field) => [
      field,
      {
        read: ({ secrets }: TestPc) => secrets.use(`sec_${field}`, systemId),
        write: ({ secrets }: TestPc, value: string) =>
          secrets.saveGroup({ id: login, fields: [{ field, kind: 'password', value }] }),
      },
    ]),
  ),
};

async function play(seed: number): Promise<void> {
  const random = randomNumbers(seed);
  const { home, laptop, lacking, give, meet } = await twoPcs(({ secrets }) =>
    secrets.saveGroup({
      id: login,
      label: 'word0',
      kind: 'login',
      fields: fields.map((field) => ({ id: `sec_${field}`, field, kind: 'password', value: 'word0' })),
    }),
  );
  await meet();
  // One of the clocks is wrong.
  home.clock.advance(random(9) * hourMs);
  const replaced = new Set<unknown>();
  const names = Object.keys(parts);
  for (let step = 1; step <= 30; step++) {
    const pcs = random(2) ? ([home, laptop] as const) : ([laptop, home] as const);
    for (const { clock } of pcs) clock.advance(1000);
    const name = names[random(names.length)] ?? '';
    if (random(4)) {
      const before = await parts[name]?.read(pcs[0]);
      replaced.add(`${name} ${before}`);
      await parts[name]?.write(pcs[0], `word${step}`);
      await new Promise((done) => setTimeout(done, 2));
    } else await give(pcs[0], pcs[1], await lacking(pcs[0], pcs[1]));
  }
  expect(await meet(), `story ${seed}`).toEqual([]);
  for (const name of names) {
    const [here, there] = [await parts[name]?.read(home), await parts[name]?.read(laptop)];
    expect(here, `story ${seed}: ${name}`).toEqual(there);
    expect(replaced.has(`${name} ${here}`), `story ${seed}: ${name} is ${here} again`).toBe(false);
  }
}

test(
  'of settings and logins that two PCs change at random, no change is lost to one that had not seen it',
  async () => {
    for (let seed = first; seed < first + count; seed++) await play(seed);
  },
  timeForRuns(count),
);
