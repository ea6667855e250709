import { onTestFinished } from 'vitest';
import type { SyncUnitWire } from '../../../../common/records/sync-unit.ts';
import { testServices } from '../../../../tests/support/test-services.ts';
import type { Services } from '../../../services.ts';
import { openCompany } from '../../../start/open-company.ts';
import { sharedTables } from '../../shared-tables.ts';
import { startSync } from '../../start-sync.ts';
import type { SyncPeer } from '../../sync-peer.ts';

/** Two PCs of one owner, whose records travel when the test says so. */
export async function twoPcs() {
  const pcs = [await testServices(), await testServices()] as const;
  const [home, laptop] = pcs;
  const exchangeLists = () => laptop.numbers.exchange(async (ours) => (await home.numbers.answer(ours)).ours);
  await exchangeLists();
  for (const { pcs: devices } of pcs) for (const { id } of devices.linked()) devices.emit(id);
  for (const services of pcs) {
    services.sync.gates = { outgoing: (unit) => unit, incoming: (wire) => ({ wire }), sent: () => {} };
    const onStop = (stop: () => void) => onTestFinished(stop);
    onStop(startSync(services));
    // All that listens to the records at work listens here too.
    openCompany(services, { version: '1.0.0', fakeEngine: true, leftOpen: { runIds: [] }, onStop });
    onTestFinished(services.sync.records.attach());
    await services.sync.records.stamped();
  }

  /** Carries over what the other PC lacks, or only some kinds of it. Gives the records that went. */
  async function carry(from: Services, to: Services, only?: string): Promise<string[]> {
    const { records } = from.sync;
    await exchangeLists();
    records.settle();
    const units: SyncUnitWire[] = [];
    for (const { name } of records.kinds.filter((kind) => !only || kind.name === only)) {
      for (const unit of records.units.lacking(name, to.sync.records.vector(), undefined, 100_000)) {
        const wire = await records.wireOf(unit);
        if (wire) units.push(structuredClone(wire));
      }
    }
    const sender = to.sync.records.peer(String(from.pcs.self()?.id)) as SyncPeer;
    to.sync.records.agree(sender);
    const { failed = [] } = await to.sync.records.apply({ units, ...(!only && { seen: records.vector() }) }, sender);
    return [...units.map(({ k, id }) => `${k}/${id}`), ...failed.map(({ k, id, why }) => `${k}/${id}: ${why}`)];
  }

  return {
    home,
    laptop,
    carry,
    /** Both ways until neither has anything to say. Gives what went in each round. */
    async meet(): Promise<string[][]> {
      const rounds: string[][] = [];
      for (let quiet = 0; quiet < 2 && rounds.length < 12; ) {
        const [from, to] = rounds.length % 2 === 0 ? [home, laptop] : [laptop, home];
        const went = await carry(from, to);
        await new Promise((done) => setTimeout(done, 5));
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
