import { dropUndefined } from '../../../common/columns.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { readerAt } from '../../devices/web-app/device-reader.ts';
import type { Services } from '../../services.ts';

const pcIdleSeconds = 300;
const phoneSeenMs = 2 * minuteMs;

/** A device of the person that a ring may reach. */
export interface RingTarget {
  /** "pc" for this PC while it has no entry. */
  device: string;
  name: string;
  n?: number;
  kind: 'pc' | 'phone';
  self?: true;
  inUse: boolean;
}

/** This PC comes first. */
export async function ringTargets(services: Services, person = services.pcs.person()): Promise<RingTarget[]> {
  const { pcs, clock, host, log } = services;
  const idle = await guardedAsync(log, 'idle time not known', () => host.idleSeconds());
  const isUsed = idle !== undefined && idle < pcIdleSeconds;
  const isHere = person === pcs.person();
  const theirs = pcs.of(person);
  const own = pcs.store.list().filter(({ id, kind, self, status }) => {
    if (status === 'revoked' || status === 'pairing') return false;
    if (kind !== 'pc') return readerAt(services, id) === person;
    return self ? isHere : theirs.some((pc) => pc.id === id);
  });
  const targets = own.map(({ id, name, n, kind, self, lastSeenAt = 0 }): RingTarget => {
    const wasSeen = kind !== 'pc' && clock.now() - lastSeenAt < phoneSeenMs;
    return dropUndefined({
      device: id,
      name,
      n,
      kind: kind === 'pc' ? 'pc' : 'phone',
      self: self || undefined,
      inUse: self ? isUsed : wasSeen,
    });
  });
  if (!isHere || targets.some(({ self }) => self)) return targets;
  return [{ device: 'pc', name: 'This PC', kind: 'pc', self: true, inUse: isUsed }, ...targets];
}

/** Devices that an agent names by id, number or name; a part of a name will do. */
export function matchDevices(
  names: readonly string[],
  targets: readonly RingTarget[],
): { found: RingTarget[]; unknown: string[] } {
  const found = new Set<RingTarget>();
  const unknown: string[] = [];
  for (const given of names) {
    const name = given.trim();
    const lower = name.toLowerCase();
    const number = /^(?:#|device\s*)?(\d+)$/i.exec(name)?.[1];
    const target =
      targets.find(({ device }) => device === name) ??
      targets.find(({ n }) => number !== undefined && n === Number(number)) ??
      targets.find((known) => known.name.toLowerCase() === lower) ??
      targets.find((known) => lower.length >= 3 && known.name.toLowerCase().includes(lower));
    if (target) found.add(target);
    else unknown.push(given);
  }
  return { found: [...found], unknown };
}
