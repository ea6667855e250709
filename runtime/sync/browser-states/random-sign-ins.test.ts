import { expect, test } from 'vitest';
import { randomNumbers } from '../../../tests/support/random-numbers.ts';
import { timeForRuns } from '../../../tests/support/time-for-runs.ts';
import { meet, Pc } from './played-browsers.test-support.ts';

// For a long run: AGENTS=20000 FIRST_AGENT=1000 npx vitest run --project modules runtime/sync/browser-states/random
const [count, first] = [Number(process.env.AGENTS ?? 25), Number(process.env.FIRST_AGENT ?? 1)];

async function play(seed: number): Promise<string | undefined> {
  const random = randomNumbers(seed);
  const pick = <Item>(items: readonly Item[]) => items[random(items.length)] as Item;
  let time = 1000;
  const pcs = [1, 2, 3].map((n) => new Pc(n, () => time));
  const wanted = new Map<string, string | undefined>();
  let at = pcs[0] as Pc;
  await at.open();
  for (let step = 0; step < 25; step++) {
    time += 10;
    const [site, place] = [pick(['shop', 'mail']), pick(['cookie', 'entry'] as const)];
    const kind = random(10);
    if (kind < 5) {
      const value = kind < 3 ? `v${step}` : undefined;
      at.profile.change(site, place, value);
      wanted.set(`${site} ${place}`, value);
    } else if (kind < 8) {
      await at.close();
      await at.open();
    } else {
      await at.close();
      await meet(pcs);
      at = pick(pcs);
      await at.open();
    }
  }
  await at.close();
  await meet(pcs);
  for (const pc of pcs) {
    await pc.open();
    for (const [name, value] of wanted) {
      const [site = '', place] = name.split(' ') as [string, 'cookie' | 'entry'];
      const found = pc.profile.get(site, place);
      if (found !== value) return `seed ${seed}: on PC ${pc.n} the ${name} is ${found}, not ${value}`;
    }
    await pc.close();
  }
  return undefined;
}

test(
  'an agent that goes from PC to PC is signed in where it last signed in, and out where it signed out',
  async () => {
    for (let seed = first; seed < first + count; seed++) expect(await play(seed)).toBeUndefined();
  },
  timeForRuns(count),
);

test('a state that the browser does not take is neither lost nor lets the older one win', async () => {
  let time = 1000;
  const [home, laptop] = [1, 2].map((n) => new Pc(n, () => time++)) as [Pc, Pc];
  const use = async (pc: Pc, site: string, word?: string) => {
    await pc.open();
    pc.profile.change(site, 'entry', word);
    await pc.close();
    await meet([home, laptop]);
  };
  const signedIn = async (pc: Pc) => {
    await pc.open();
    return ['shop', 'mail'].map((site) => pc.profile.get(site, 'entry'));
  };
  await use(home, 'shop', 'sam');
  await use(laptop, 'mail', 'kim');
  laptop.profile.isStubborn = true;
  await use(home, 'shop');
  for (let tries = 0; tries < 4; tries++) await use(laptop, 'mail', `kim${tries}`);
  expect(await signedIn(home)).toEqual([undefined, 'kim3']);
  laptop.profile.isStubborn = false;
  await use(home, 'mail', 'kim4');
  expect(await signedIn(laptop)).toEqual([undefined, 'kim4']);
});
