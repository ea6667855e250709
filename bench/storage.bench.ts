import { copyFileSync } from 'node:fs';
import { join } from 'node:path';
import { systemClock as clock } from '../common/time/clock.ts';
import { FakeHost } from '../fakes/fake-host.ts';
import { Numbers } from '../runtime/numbers/numbers.ts';
import { outsideOf } from '../runtime/outside/outside.ts';
import { openCompanyData } from '../runtime/start/open-company-data.ts';
import { migrateSchema } from '../runtime/storage/data-file/migrate-schema.ts';
import { databaseFile, makeDataPaths } from '../runtime/storage/data-paths.ts';
import { Database } from '../runtime/storage/database.ts';
import { EventBus } from '../runtime/storage/event-bus.ts';
import { memoryLog } from '../tests/support/memory-log.ts';
import { fillBigCompany } from './big-company.ts';
import { medianTime, report, timeOf } from './measure.ts';
import { withFolder } from './with-runtime.ts';

export function run(): Promise<void> {
  return withFolder((big) => withFolder((empty) => measure(big, empty)));
}

async function measure(big: string, empty: string): Promise<void> {
  const filling = await timeOf(() => withCompany(big, (db) => fillBigCompany(db)));
  await withCompany(empty);
  report(
    'ms',
    {
      label: 'open 100,000 messages, 10,000 tasks, 1,000 chats',
      value: await medianTime(15, () => withCompany(big)),
    },
    { label: 'an empty company', value: await medianTime(15, () => withCompany(empty)) },
  );
  await withFolder(upgrade);
  await restamp(big, filling);
}

/** Opens the data as a start does, up to the numbers, and closes it again. */
async function withCompany(data: string, work?: (db: Database, numbers: Numbers) => unknown): Promise<void> {
  const paths = makeDataPaths({ data, workspace: data, resources: data });
  const log = memoryLog();
  const host = new FakeHost({ dataDir: data, resourcesDir: data });
  const outside = outsideOf({}, data);
  const { db } = await openCompanyData({ host, outside, paths, log, version: '1.0.0' }, clock);
  const betweenTurns = async <T>(step: () => T | Promise<T>) => step();
  const ownerName = () => '';
  const bus = new EventBus();
  const numbers = new Numbers({ db, clock, log, paths, bus, ownerName, stampIds: true, betweenTurns });
  await work?.(db, numbers);
  db.close();
}

async function upgrade(data: string): Promise<void> {
  const old = new Database(databaseFile({ data }));
  migrateSchema(old, { until: 134 });
  fillBigCompany(old);
  old.close();
  report(
    'ms',
    { label: 'open it with a safety copy and an upgrade', value: await timeOf(() => withCompany(data)) },
    { label: 'copying the file', value: await timeOf(() => copyFileSync(databaseFile({ data }), join(data, 'copy'))) },
  );
}

async function restamp(data: string, filling: number): Promise<void> {
  await withCompany(data, async (_, numbers) => {
    const elder = { addedAt: 0, name: 'Elder', ref: 'elder' };
    const agent = { ...elder, n: 3, kind: 'ai', role: 'member', status: 'active' } as const;
    const pc = { ...elder, n: 1, user: 1, kind: 'pc', commOnly: false } as const;
    const clashes = { 'one agent’s': { users: [agent], devices: [] }, 'this PC’s': { users: [], devices: [pc] } };
    for (const [whose, lists] of Object.entries(clashes)) {
      let cells = 0;
      const value = await timeOf(async () => {
        cells = (await numbers.exchange(async () => lists)).restamped;
      });
      const label = `restamp it when ${whose} number moves (${cells.toLocaleString('en')} cells)`;
      report('ms', { label, value }, { label: 'writing the company', value: filling });
    }
  });
}
