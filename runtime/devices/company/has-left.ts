import { broughtInBy } from '../../../common/devices/brought-in.ts';
import { humanId } from '../../../common/ids.ts';
import type { DeviceEntry } from '../../../common/records/numbers.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';

/** As long as the end that another of the owner's PCs gives it takes to arrive. */
const othersTurnMs = 5 * secondMs;

/**
 * What follows once a PC has left the company of itself: with their last one its person has left, which ends their access as
 * a removal does. Whoever leaves tells all PCs in reach, and one of them sees to it. Called before the PC's rights end.
 */
export function afterLeaving(
  services: Pick<Services, 'numbers' | 'people' | 'pcs' | 'pwa' | 'notifications' | 'log'>,
  deviceId: string,
  timers: Timers = unrefTimers,
): () => void {
  const { numbers, people, pcs, log } = services;
  const pc = numbers.deviceByRef(deviceId);
  const person = pc && people.repo.get(numbers.user(pc.user)?.ref ?? '');
  if (!pc || !person || person.id === humanId || pcs.isMembers()) return () => {};
  // Its person let them in there, for themselves.
  const withIt = broughtInBy(numbers.devices(), [pc.n]).filter(({ user, kind }) => user === pc.user && kind !== 'pc');
  const end = () => guarded(log, 'somebody who left is still in the company', () => endAccess(services, pc, withIt));
  return () => (pcs.leader() === undefined ? end() : void timers.set(end, othersTurnMs));
}

function endAccess(
  { numbers, people, pwa, notifications, log }: Parameters<typeof afterLeaving>[0],
  pc: DeviceEntry,
  withIt: readonly DeviceEntry[],
): void {
  const person = people.repo.get(numbers.user(pc.user)?.ref ?? '');
  if (!person || person.status === 'revoked') return;
  for (const { ref } of withIt) void guardedAsync(log, 'a phone of somebody who left stays', () => pwa.revoke(ref));
  const left = numbers
    .devices()
    .filter(({ user, n }) => user === pc.user && n !== pc.n && !withIt.some((one) => one.n === n));
  const isGone = left.length === 0;
  if (isGone) people.revoke(person.id, person.id);
  notifications.notify({
    kind: 'important',
    title: isGone ? `${person.name} has left the company` : `${pc.name} has left the company`,
    body: isGone
      ? 'Their open work is back with whoever gave it, or with the team.'
      : `${person.name} is still in it with ${left.map(({ name }) => name).join(', ')}.`,
    route: isGone ? `#/team/person/${person.id}` : '#/settings/devices',
    tag: `left:${pc.ref}`,
    everywhere: true,
  });
}
