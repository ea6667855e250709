import { cpSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, vi } from 'vitest';
import { randomNumbers } from '../../support/random-numbers.ts';
import { tempFolder } from '../../support/temp-folder.ts';
import { Lab, onHosts } from './lab.ts';
import { agentName } from './places.ts';
import { RandomCompany } from './random-company.ts';
import { SyncedPc } from './synced-pc.ts';
import { joinCompany, setUp } from './two-homes.ts';

// For a long run: SYNC_MINUTES=10 SYNC_SEED=1 npx vitest run --project peers tests/peers/network/company-sync
// With SYNC_KEEP=<folder>, the data folders of all PCs and what was done stay there.
// With SYNC_OLDER=<folder where an older version is built>, some begin with that and are updated while all work.
const { SYNC_OLDER: older } = process.env;
const minutes = Number(process.env.SYNC_MINUTES ?? 0.4);
const seed = Number(process.env.SYNC_SEED ?? 12_011);

onHosts(
  `three PCs that lose links, power and time end with one company (SYNC_SEED=${seed})`,
  async () => {
    const random = randomNumbers(seed);
    const lab = new Lab();
    lab.gather();
    const projects = tempFolder();
    const [home, laptop, attic] = (['home', 'laptop', 'away'] as const).map(
      (host) => new SyncedPc(lab, host, projects),
    );
    const pcs = [home, laptop, attic] as SyncedPc[];
    const outdated = pcs[random(6)];
    if (outdated && !older) outdated.lacks = ['file', 'home', 'settings'][random(3)]!;
    const oldOnes = random(7) + 1;
    for (const [at, pc] of pcs.entries()) if (oldOnes & (1 << at)) pc.version = older;
    await Promise.all(pcs.map((pc) => pc.start()));
    await setUp(pcs[0]!.runtime, 'Dana');
    await joinCompany(pcs[1]!.runtime, pcs[0]!.runtime, 'myId');

    mkdirSync(join(pcs[0]!.projects, 'site'));
    await pcs[0]!.runtime.call('agents.create', { name: agentName, home: join(projects, 'site') });

    const company = new RandomCompany(random);
    const history: string[] = [];
    const play = async (some: SyncedPc[]) => {
      const until = Date.now() + minutes * 20_000;
      while (Date.now() < until) {
        const pc = some[random(some.length)]!;
        history.push(await step(pc, company).catch((error: Error) => `${pc.host}: ${error.message}`));
        await sleep(random(5) * 40);
      }
    };
    await play(pcs.slice(0, 2));

    for (const pc of pcs) if (pc.isCut) pc.cable('in');
    // They find each other a while after a cable is in again.
    const joinLate = () => joinCompany(pcs[2]!.runtime, pcs[0]!.runtime, 'myId');
    // The first PC is asked itself. When a second one is, each of them takes the other for the one that let the newcomer in, for
    // neither can prove it: a stolen PC would say so as well.
    pcs[1]!.cable('out');
    await vi.waitFor(joinLate, { timeout: 60_000, interval: 500 });
    pcs[1]!.cable('in');
    history.push('away joins');
    await play(pcs);

    const hermit = pcs[random(3)]!;
    hermit.leave();
    history.push(`${hermit.host} is gone for long`);
    await play(pcs);

    for (const pc of pcs) {
      pc.setClock(0);
      if (pc.isCut) pc.cable('in');
      if (pc.lacks || pc.version) await pc.update();
    }
    try {
      await expect.poll(() => differences(pcs), { timeout: 120_000, interval: 1000 }).toEqual([]);
      expect(company.faults(pcs[0]!)).toEqual([]);
      expect(company.leftBehind(pcs)).toEqual([]);
      await expect.poll(() => company.unanswered(pcs), { timeout: 60_000, interval: 1000 }).toEqual([]);
    } finally {
      const { SYNC_KEEP: keep } = process.env;
      if (keep) for (const pc of pcs) cpSync(pc.data, join(keep, pc.host), { recursive: true });
      if (keep) writeFileSync(join(keep, 'history'), history.join('\n'));
    }
  },
  minutes * 60_000 + 300_000,
);

async function step(pc: SyncedPc, company: RandomCompany): Promise<string> {
  const { random } = company;
  if (random(10) > 0) return company.work(pc);
  const troubles = [
    () => !pc.isAway && pc.cable(pc.isCut ? 'in' : 'out'),
    () => pc.setClock(random(960) - 480),
    () => pc.crash(),
    () => pc.update(),
  ];
  const at = random(pc.version ? 4 : 3);
  await troubles[at]?.();
  return `${pc.host}: ${['cable', 'clock', 'crash', 'update'][at]}`;
}

/** What one PC has and the first has not, or the other way round. */
function differences([first, ...others]: SyncedPc[]): string[] {
  const all = first?.records() ?? {};
  return others.flatMap((pc) =>
    Object.entries(pc.records()).flatMap(([table, rows]) => {
      const [here, there] = [new Set(all[table]), new Set(rows)];
      return [
        ...rows.filter((row) => !here.has(row)).map((row) => `${table}, only ${pc.host}: ${row}`),
        ...[...here].filter((row) => !there.has(row)).map((row) => `${table}, not ${pc.host}: ${row}`),
      ];
    }),
  );
}
