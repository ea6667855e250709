import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import { guarded } from '../../../machine/log/log.ts';
import { onPhonePage } from '../../devices/phones/phone-signals.ts';
import type { Services } from '../../services.ts';

/** Within it, hardly anything can have changed outside the database that nobody has noticed. */
const quickReturnMs = 5 * minuteMs;
const pingMs = 5 * secondMs;

type Needs = Pick<Services, 'sync' | 'bus' | 'numbers' | 'pcs' | 'devices' | 'log' | 'clock'>;

/** Starts sync with the company's second device, ends it with the last, and links up with whatever comes into reach. */
export function followDevices(services: Needs): () => void {
  const { sync, bus, numbers, pcs, devices: mesh, log, clock } = services;
  const { records, links } = sync;
  /** When each device in reach came. */
  const present = new Map<string, number>();
  /** When each device that has caught up since had come. */
  const caughtUp = new Map<string, number>();
  /** In reach, but not yet in the company's lists. */
  const unlisted = new Set<string>();
  let stops: (() => void)[] = [];

  const detach = () => {
    for (const stop of stops.splice(0).reverse()) stop();
  };
  const refresh = () => {
    const self = numbers.self();
    const hasOther = self !== undefined && numbers.hasOtherDevice();
    if (!hasOther) detach();
    else if (stops.length === 0) stops = [records.attach(), links.attach()];
    for (const id of [...unlisted]) if (hasOther && records.peer(id)) linkUp(id, true);
  };
  const linkUp = (id: string, isNew: boolean) => {
    unlisted.delete(id);
    if (records.peer(id)) links.online(id, isNew);
    else unlisted.add(id);
  };
  const came = (id: string) => {
    if (present.has(id)) return;
    const [now, last] = [clock.now(), caughtUp.get(id)];
    present.set(id, now);
    const isSoon = last !== undefined && Math.abs(now - last) < quickReturnMs;
    links.tellPresence(id, true);
    linkUp(id, !isSoon);
    if (pcs.store.get(id)?.kind === 'pc') void mesh.ping(id, { timeoutMs: pingMs }).catch(() => {});
  };
  const went = (id: string) => {
    unlisted.delete(id);
    if (!present.delete(id)) return;
    links.offline(id);
    links.tellPresence(id, false);
  };

  const unsubscribe = [
    links.join({
      steady({ id }) {
        const since = present.get(id);
        if (since !== undefined) caughtUp.set(id, since);
      },
    }),
    bus.on('numbers.changed', ({ list, n }) => {
      if (list !== 'devices') return;
      refresh();
      const device = numbers.device(n);
      if (device?.removedAt === undefined) return;
      records.seen.drop(n);
      for (const id of pcs.store.withKey(device.key)) went(id);
    }),
    bus.on('device.upserted', ({ id, kind, self, status, away }) => {
      if (self || kind === 'browser') return;
      refresh();
      // It may be away for long, and change much before it is back.
      if (away) caughtUp.delete(id);
      if (status === 'online' && mesh.isOnline(id)) came(id);
      else went(id);
    }),
    onPhonePage(bus, (id, page) => {
      if (mesh.isOnline(id)) links.retry.page(id, page);
    }),
  ];
  guarded(log, 'company sync not started', refresh);
  for (const { id, kind } of pcs.store.list())
    if (kind !== 'browser' && !pcs.isThisPc(id) && mesh.isOnline(id)) came(id);
  return () => {
    for (const stop of unsubscribe) stop();
    detach();
    links.stop();
  };
}
