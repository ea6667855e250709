import { broughtInBy } from '../../../common/devices/brought-in.ts';
import type { Services } from '../../services.ts';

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
  notifications.notify({
    kind: 'important',
    title: `${name} is now in the company`,
    body: `${joined} Remove it in Settings › Devices.`,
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
  const names = letIn.map((device) => `${device.name} (${numbers.user(device.user)?.name ?? 'somebody'}'s)`);
  notifications.notify({
    kind: 'important',
    title: `${name} no longer leads, but whom they let in stays`,
    body: `Through ${name} came: ${names.join(', ')}. Remove what you don't know in Settings › Devices.`,
    route: '#/settings/devices',
  });
}
