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
