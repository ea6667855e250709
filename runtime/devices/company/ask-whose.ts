import { OstrelError } from '../../../common/errors.ts';
import { isOwnDevice } from '../../../common/records/device.ts';
import type { DeviceEntry } from '../../../common/records/numbers.ts';
import type { Services } from '../../services.ts';
import { isIn, isOnesOwn, type Lists } from './company-rights.ts';

const asked = 'devices.asked-whose';

/** Whether the company lists the device as this person's, while none of their own devices has let it in. */
export function isUnclaimed(numbers: Lists, device: DeviceEntry | undefined): boolean {
  if (!device || device.kind === 'web' || !isOwnDevice(device, numbers.self())) return false;
  return isIn(numbers, device) && !isOnesOwn(numbers, device);
}

/** A member's new PC that a CEO accepted gets that member's own things once they say at each of the two that the other is theirs. */
export function askWhoseDevicesAre({
  numbers,
  notifications,
  kv,
  clock,
}: Pick<Services, 'numbers' | 'notifications' | 'kv' | 'clock'>): void {
  for (const device of numbers.devices()) {
    if (!isUnclaimed(numbers, device) || kv.has(asked, device.key)) continue;
    kv.set(asked, device.key, clock.now(), clock.now());
    notifications.notify('this PC', {
      kind: 'important',
      title: `Is ${device.name} yours?`,
      body: `The company lists it as your device. Say in Settings › Devices if it is: your own chats and files stay off it until then.`,
      route: '#/settings/devices',
    });
  }
}

export function claimDevice({ numbers }: Pick<Services, 'numbers'>, deviceId: string): void {
  const device = numbers.deviceByRef(deviceId);
  if (!device || !isUnclaimed(numbers, device))
    throw new OstrelError('conflict', 'This device is not waiting to be told whose it is.');
  numbers.claim(device.n);
}
