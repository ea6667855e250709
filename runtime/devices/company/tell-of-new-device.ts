import { broughtInBy } from '../../../common/devices/brought-in.ts';
import type { DeviceEntry } from '../../../common/records/numbers.ts';
import type { Services } from '../../services.ts';
import { isCeo } from './company-rights.ts';

/** Nobody comes into the company unheard. `through` names the device that vouched, when it was not this one. */
export function tellOfNewDevice(
  { numbers, notifications }: Pick<Services, 'numbers' | 'notifications'>,
  deviceId: string,
  through?: string,
): void {
  const device = numbers.deviceByRef(deviceId);
  if (!device) return;
  const { name, n, kind } = device;
  const owner = numbers.user(device.user)?.name ?? 'somebody';
  const joined = `${name} joined${through ? ` through ${through}` : ''} as ${owner}'s ${kind === 'pc' ? 'device' : 'phone'} (device ${n}).`;
  notifications.notify('this PC', {
    kind: 'important',
    title: `${name} is now in the company`,
    body: `${joined} Remove it in Settings › Devices.`,
    route: '#/settings/devices',
  });
}

/** Of itself: one that was stolen would have what it let in stay behind. */
export function tellWhomItLeaves(
  { numbers, notifications }: Pick<Services, 'numbers' | 'notifications'>,
  deviceId: string,
): void {
  const left = numbers.deviceByRef(deviceId);
  const letIn = left && isCeo(numbers.user(numbers.self()?.user ?? 0)) ? broughtInBy(numbers.devices(), [left.n]) : [];
  if (!left || letIn.length === 0) return;
  notifications.notify('this PC', {
    kind: 'important',
    title: `${left.name} has left the company, but what it let in stays`,
    body: `Through ${left.name} came: ${namesOf(numbers, letIn)}. Remove what you don't know in Settings › Devices.`,
    route: '#/settings/devices',
  });
}

/** A CEO lets others in, also as the owner. Those stay when the CEO no longer leads, so the owner looks through them. */
export function tellWhomTheyLetIn(
  { numbers, notifications }: Pick<Services, 'numbers' | 'notifications'>,
  { id, name }: { id: string; name: string },
): void {
  const user = numbers.userOf(id)?.n;
  const devices = numbers.devices();
  const theirs = devices.flatMap((device) => (device.user === user ? device.n : []));
  const letIn = broughtInBy(devices, theirs).filter((device) => device.user !== user);
  if (letIn.length === 0) return;
  notifications.notify('this PC', {
    kind: 'important',
    title: `${name} no longer leads, but whom they let in stays`,
    body: `Through ${name} came: ${namesOf(numbers, letIn)}. Remove what you don't know in Settings › Devices.`,
    route: '#/settings/devices',
  });
}

function namesOf(numbers: Services['numbers'], devices: readonly DeviceEntry[]): string {
  return devices.map(({ name, user }) => `${name} (${numbers.user(user)?.name ?? 'somebody'}'s)`).join(', ');
}
