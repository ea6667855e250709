import { dropUndefined } from '../../../common/columns.ts';
import { isPaired } from '../../../common/devices/device-status.ts';
import { meantBy } from '../../../common/named.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { readerAt } from '../../devices/web-app/device-reader.ts';
import type { Services } from '../../services.ts';
import { personsTargets } from './ring-push.ts';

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
  /** Of another PC, nobody here knows. */
  inUse: boolean;
  /** A phone that takes no notifications and is not linked with this PC: it rings only if it is with another one. */
  mayMiss?: true;
}

/** Somebody sits at this PC now. */
export async function isPcUsed({ host, log }: Pick<Services, 'host' | 'log'>): Promise<boolean> {
  const idle = await guardedAsync(log, 'idle time not known', () => host.idleSeconds());
  return idle !== undefined && idle < pcIdleSeconds;
}

/** This PC comes first. */
export async function ringTargets(services: Services, person = services.pcs.person()): Promise<RingTarget[]> {
  const { pcs, clock, log } = services;
  const isUsed = await isPcUsed(services);
  const isHere = person === pcs.person();
  const theirs = pcs.of(person);
  const own = pcs.store.list().filter((device) => {
    const { id, kind, self } = device;
    if (!isPaired(device)) return false;
    if (kind !== 'pc') return readerAt(services, id) === person;
    return self ? isHere : theirs.some((pc) => pc.id === id);
  });
  const told = await guardedAsync(log, 'phones to ring not known', () => personsTargets(services, person));
  const isTold = (id: string) => !told || told.some(({ deviceId }) => deviceId === id);
  const targets = own.map(({ id, name, n, kind, self, lastSeenAt = 0 }): RingTarget => {
    const wasSeen = kind !== 'pc' && Math.abs(clock.now() - lastSeenAt) < phoneSeenMs;
    return dropUndefined({
      device: id,
      name,
      n,
      kind: kind === 'pc' ? 'pc' : 'phone',
      self: self || undefined,
      inUse: self ? isUsed : wasSeen,
      mayMiss: (kind !== 'pc' && !wasSeen && !isTold(id)) || undefined,
    });
  });
  if (!isHere || targets.some(({ self }) => self)) return targets;
  return [{ device: 'pc', name: 'This PC', kind: 'pc', self: true, inUse: isUsed }, ...targets];
}

/** Devices that an agent names by id, number or name; a part of a name will do. `skipped` says why one is not among them. */
export function matchDevices(
  names: readonly string[],
  targets: readonly RingTarget[],
): { found: RingTarget[]; skipped: { name: string; why: string }[] } {
  const found = new Set<RingTarget>();
  const skipped: { name: string; why: string }[] = [];
  for (const given of names) {
    const [target, another] = devicesMeant(given.trim(), targets);
    if (another)
      skipped.push({ name: given, why: 'several devices of theirs fit: I name one by its number (devices.list)' });
    else if (target) found.add(target);
    else skipped.push({ name: given, why: 'no device of theirs by this id, name or number (devices.list)' });
  }
  return { found: [...found], skipped };
}

function devicesMeant(said: string, targets: readonly RingTarget[]): RingTarget[] {
  const number = /^(?:#|device\s*)?(\d+)$/i.exec(said)?.[1];
  const numbered = targets.filter(({ n }) => number !== undefined && n === Number(number));
  if (numbered.length > 0) return numbered;
  const devices = targets.map((target) => ({ id: target.device, target }));
  const meant = meantBy(said, devices, ({ target }) => target.name);
  if (meant.is !== 'none') return (meant.is === 'one' ? [meant.thing] : meant.things).map(({ target }) => target);
  const part = said.toLowerCase();
  return part.length < 3 ? [] : targets.filter(({ name }) => name.toLowerCase().includes(part));
}
