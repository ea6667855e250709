import { onTestFinished } from 'vitest';
import type { Services } from '../../../services.ts';
import { openCompany } from '../../../start/open-company.ts';
import { sharedTables } from '../../shared-tables.ts';
import type { SyncPeer } from '../../sync-peer.ts';
import { twoPcs } from '../two-pcs.test-support.ts';

interface Carried {
  /** One kind alone. */
  only?: string;
  /** As the first records that a new PC gets. */
  first?: boolean;
  /** Each in a call of its own, what follows from a change before the change: listeners then know only half. */
  scattered?: boolean;
}

/** Two PCs on which everything listens to the records that listens at work. */
export async function twoOpenPcs() {
  const { home, laptop, lacking } = await twoPcs((...pcs) => {
    const onStop = (stop: () => void) => onTestFinished(stop);
    for (const services of pcs)
      openCompany(services, { version: '1.0.0', fakeEngine: true, leftOpen: { runIds: [] }, onStop });
  });

  /** Carries over what the other PC lacks. Gives the records of tables that went. */
  async function carry(from: Services, to: Services, { only, first, scattered }: Carried = {}): Promise<string[]> {
    // Agents that were hired since have numbers too.
    await laptop.numbers.exchange(async (ours) => (await home.numbers.answer(ours)).ours);
    const units = (await lacking(from, to)).filter(({ k }) => (only ? k === only : k in sharedTables));
    if (first) for (const unit of units) unit.f = 1;
    const { records } = to.sync;
    const sender = records.peer(String(from.pcs.self()?.id)) as SyncPeer;
    records.agree(sender);
    for (const unit of scattered ? structuredClone(units).reverse() : []) {
      await records.apply({ units: [unit] }, sender);
      await new Promise(setImmediate);
    }
    await records.apply({ units, ...(!only && { seen: from.sync.records.vector() }) }, sender);
    return units.flatMap(({ k, id }) => (k in sharedTables ? [`${k}/${id}`] : []));
  }

  return {
    home,
    laptop,
    carry,
    /** Both ways until neither has anything to say. Gives what went in each round; the first is that from home. */
    async meet(how?: Carried): Promise<string[][]> {
      const rounds: string[][] = [];
      for (let quiet = 0; quiet < 2 && rounds.length < 12; ) {
        const [from, to] = rounds.length % 2 === 0 ? [home, laptop] : [laptop, home];
        const went = await carry(from, to, how);
        await new Promise(setImmediate);
        quiet = went.length === 0 ? quiet + 1 : 0;
        rounds.push(went);
      }
      return rounds;
    },
  };
}

/** Every shared record of a PC as others get it. */
export async function sharedRecords({ db, sync: { records } }: Services): Promise<Record<string, unknown>> {
  records.settle();
  const all: [string, unknown][] = [];
  for (const name of Object.keys(sharedTables)) {
    const kind = records.kind(name);
    for (const { key } of db.all<{ key: string }>('SELECT key FROM sync_units WHERE kind = ? ORDER BY key', [name])) {
      const state = await kind?.read(key);
      if (state) all.push([`${name}/${key}`, kind?.compared?.(state) ?? state]);
    }
  }
  return Object.fromEntries(all);
}
