import { setTimeout as sleep } from 'node:timers/promises';
import { onTestFinished } from 'vitest';
import type { SyncUnitWire } from '../../../common/records/sync-unit.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import type { Environment } from '../../outside/addresses.ts';
import type { Services } from '../../services.ts';
import { SyncRecords } from '../records/sync-records.ts';
import type { SyncPeer } from '../sync-peer.ts';
import { syncKinds } from './sync-kinds.ts';

export type TestPc = Awaited<ReturnType<typeof testServices>>;

/** Two PCs of one owner, with what each had before they met. Records travel when the test says so. `joined`: what happens at once. */
export async function twoPcs(
  before?: (home: TestPc, laptop: TestPc) => unknown,
  env: Environment = {},
  joined?: (home: TestPc, laptop: TestPc) => unknown,
) {
  const pcs = [await testServices({}, env), await testServices({}, env)] as const;
  const [home, laptop] = pcs;
  // The company began at home.
  home.db.run('UPDATE devices SET added_at = added_at - 5000 WHERE self');
  await before?.(home, laptop);
  await laptop.numbers.exchange(async (ours) => (await home.numbers.answer(ours)).ours);
  home.pcs.emit(laptop.pcs.self()?.id ?? '');
  laptop.pcs.emit(home.pcs.self()?.id ?? '');
  const stops = new Map<TestPc, () => void>();
  onTestFinished(() => {
    for (const stop of stops.values()) stop();
  });
  const open = (services: TestPc) => {
    services.sync.records = new SyncRecords(services, syncKinds(services));
    stops.set(services, services.sync.records.attach());
  };
  const stamped = async ({ sync: { records } }: TestPc) => {
    await records.stamped();
    await records.stampOutside();
  };
  for (const services of pcs) {
    services.sync.gates = { outgoing: (unit) => unit, incoming: (wire) => ({ wire }), sent: () => {} };
    open(services);
  }
  await joined?.(home, laptop);
  for (const services of pcs) await stamped(services);

  /** What the other PC lacks, as it leaves this one. */
  async function lacking(from: Services, to: Services): Promise<SyncUnitWire[]> {
    const { records } = from.sync;
    records.settle();
    const units: SyncUnitWire[] = [];
    for (const { name } of records.kinds) {
      for (const unit of records.units.lacking(name, to.sync.records.vector(), undefined, 10_000)) {
        const wire = await records.wireOf(unit);
        if (wire) units.push(structuredClone(wire));
      }
    }
    return units;
  }

  async function give(from: Services, to: Services, units: SyncUnitWire[]): Promise<string[]> {
    const sender = to.sync.records.peer(from.pcs.self()?.id ?? '') as SyncPeer;
    to.sync.records.agree(sender);
    const params = { units, seen: from.sync.records.vector() };
    const { failed = [] } = await to.sync.records.apply(params, sender);
    return failed.map(({ k, id, why }) => `${k}/${id}: ${why}`);
  }

  return {
    home,
    laptop,
    lacking,
    give,
    /** The app on one of them starts anew, after what happened while it was closed. */
    async reopen(services: TestPc, whileClosed: () => void): Promise<void> {
      stops.get(services)?.();
      whileClosed();
      open(services);
      await stamped(services);
    },
    /** Both ways until neither has anything to say. Gives what failed, and fails itself when they never come to rest. */
    async meet(): Promise<string[]> {
      const failed: string[] = [];
      for (let round = 0, quiet = 0; quiet < 2; round++) {
        const [from, to] = round % 2 === 0 ? [home, laptop] : [laptop, home];
        // What lies outside the database is stamped in its own time.
        await sleep(5);
        const units = await lacking(from, to);
        const refused = await give(from, to, units);
        failed.push(...refused);
        quiet = units.length === refused.length ? quiet + 1 : 0;
        if (round === 12)
          throw new Error(`They never come to rest: ${units.map(({ k, id }) => `${k}/${id}`).join(' ')}`);
      }
      return failed;
    },
  };
}
