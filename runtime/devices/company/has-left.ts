import { broughtInBy } from '../../../common/devices/brought-in.ts';
import { humanId } from '../../../common/ids.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';

/** As long as the end that another of the owner's PCs gives it takes to arrive. */
const othersTurnMs = 5 * secondMs;

type Needs = Pick<Services, 'numbers' | 'people' | 'pcs' | 'pwa' | 'notifications' | 'log'>;

interface Left {
  pc: string;
  person: string;
  /** What it let in for its person, who has lost it with the last PC. */
  phones: readonly string[];
  /** It comes back at once as the device of somebody else. */
  hasMoved: boolean;
}

/**
 * What follows once a PC has left the company of itself: with the last one its person has left, which ends their access as a
 * removal does. It tells all PCs in reach, and one of them sees to it. Called before the PC's rights end.
 */
export function afterLeaving(
  services: Needs,
  deviceId: string,
  hasMoved: boolean,
  timers: Timers = unrefTimers,
): () => void {
  const { numbers, people, pcs, log } = services;
  const device = numbers.deviceByRef(deviceId);
  const person = device && people.repo.get(numbers.user(device.user)?.ref ?? '')?.id;
  if (!device || !person || person === humanId || pcs.isMembers()) return () => {};
  const phones = broughtInBy(numbers.devices(), [device.n]).flatMap(({ user, kind, ref }) =>
    user === device.user && kind !== 'pc' ? ref : [],
  );
  const left = { pc: device.name, person, phones, hasMoved };
  const end = (isFirst: boolean) =>
    guarded(log, 'somebody who left is still in the company', () => endAccess(services, left, isFirst));
  return () => (pcs.leader() === undefined ? end(true) : void timers.set(() => end(false), othersTurnMs));
}

function endAccess(services: Needs, { pc, person: id, phones, hasMoved }: Left, isFirst: boolean): void {
  const { numbers, people, pwa, notifications, log } = services;
  const person = people.repo.get(id);
  if (!person || person.status === 'revoked') return;
  const user = numbers.userOf(id)?.n;
  const others = numbers.devices().filter((device) => device.user === user && !phones.includes(device.ref));
  const tell = (title: string, body: string, route: string) =>
    notifications.notify({ person: humanId }, { kind: 'important', title, body, route, tag: `left:${id}` });
  if (others.length > 0) {
    const names = others.map(({ name }) => name).join(', ');
    if (isFirst && !hasMoved)
      tell(`${pc} has left the company`, `${person.name} is still in it with ${names}.`, '#/settings/devices');
    return;
  }
  for (const ref of phones) void guardedAsync(log, 'a phone of somebody who left stays', () => pwa.revoke(ref));
  people.revoke(id, id);
  const body = 'Their open work is back with whoever gave it, or with the team.';
  if (!hasMoved) tell(`${person.name} has left the company`, body, `#/team/person/${id}`);
}
