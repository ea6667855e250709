import { onTestFinished, vi } from 'vitest';
import type { SyncUnitWire } from '../../../../common/records/sync-unit.ts';
import { parseStamp } from '../../../../common/stamps.ts';
import { testServices } from '../../../../tests/support/test-services.ts';
import type { PeerHandler } from '../../../devices/link/peer-method-roles.ts';
import type { Services } from '../../../services.ts';
import { SyncRecords } from '../../records/sync-records.ts';
import type { SyncPeer } from '../../sync-peer.ts';
import { DataFilesKind } from '../data/data-files-kind.ts';
import { HomeProjectsKind } from '../home/home-kind.ts';
import { serveFiles } from '../serve-files.ts';

type Container = Awaited<ReturnType<typeof testServices>>;

export interface OwnPc {
  services: Container;
  peer: SyncPeer;
  /** What the other PC may ask for. */
  ask(method: string, params: unknown, caller?: string): Promise<unknown>;
  /** As from the other PC. */
  receive(units: Partial<SyncUnitWire>[]): Promise<{ failed?: { id: string; why: string }[] }>;
}

/** Two PCs of one person, with the test as the network between them. */
export async function ownPcs(): Promise<{
  home: OwnPc;
  laptop: OwnPc;
  link: { isUp: boolean };
  exchange(): Promise<void>;
}> {
  const link = { isUp: true };
  const home = await ownPc(1, () => laptop, link);
  const laptop: OwnPc = await ownPc(2, () => home, link);
  const send = async (from: OwnPc, to: OwnPc) => {
    const { records } = from.services.sync;
    await records.stampOutside();
    const wires: unknown[] = [];
    for (const kind of records.kinds) {
      const lacking = records.units.lacking(kind.name, to.services.sync.records.vector(), undefined, 20_000);
      for (const unit of lacking) wires.push((await records.wireOf(unit)) ?? []);
    }
    const params = { units: wires.flat(), seen: records.vector() };
    await to.services.sync.records.apply(JSON.parse(JSON.stringify(params)), from.peer);
  };
  const exchange = async () => {
    for (const _ of ['what each has', 'what came of it']) {
      await send(home, laptop);
      await send(laptop, home);
    }
  };
  return { home, laptop, link, exchange };
}

async function ownPc(n: number, other: () => OwnPc, link: { isUp: boolean }): Promise<OwnPc> {
  const services = await testServices();
  const handlers = new Map<string, PeerHandler>();
  const peer = { id: `pc-${n}`, device: n, user: 1 };
  const device = { id: `pc-${3 - n}`, name: `PC ${3 - n}`, status: 'online', caps: {} } as Services['pcs'] extends {
    own(): (infer D)[];
  }
    ? D
    : never;
  vi.spyOn(services.pcs, 'own').mockImplementation((isMeant = () => true) => [device].filter(isMeant));
  let counter = 0;
  Object.assign(services.numbers, {
    self: () => ({ user: 1, device: n }),
    next: () => `1.${n}.${++counter}`,
    counter: () => counter,
    atLeast: (stamp: string) => {
      counter = Math.max(counter, parseStamp(stamp)?.counter ?? 0);
    },
    devices: () => [],
    device: (number: number) => ({ n: number, name: `PC ${number}`, user: 1, addedAt: number, kind: 'pc' }),
  });
  const devices: Partial<Services['devices']> = {
    isOnline: () => link.isUp,
    register: (method, handler) => void handlers.set(method, handler),
    async call(_to, method, params) {
      if (!link.isUp) throw new Error('the link is down');
      return (await other().ask(method, JSON.parse(JSON.stringify(params)))) as never;
    },
  };
  Object.assign(services, { devices });
  services.sync.gates = { outgoing: (unit) => unit, incoming: (wire) => ({ wire }), sent: () => {} };
  const ask: OwnPc['ask'] = async (method, params, caller = device.id) =>
    handlers.get(method)?.(params, caller, new AbortController().signal);
  serveFiles(services);
  // Both are on one disk, so the second has its home projects beside those of the first.
  const homes = new HomeProjectsKind(services, (root) => (n === 1 ? root : `${root} 2`));
  services.sync.records = new SyncRecords(services, [new DataFilesKind(services), homes]);
  for (const number of [1, 2]) services.sync.records.agree({ id: `pc-${number}` });
  onTestFinished(services.sync.records.attach());
  const receive: OwnPc['receive'] = (units) => {
    const whole = units.map((unit, at) => ({ v: `1.${3 - n}.${900 + at}`, at: 4e12, s: null, ...unit }));
    return services.sync.records.apply({ units: whole }, other().peer);
  };
  return { services, peer, ask, receive };
}
