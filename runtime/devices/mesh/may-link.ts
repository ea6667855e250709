import { isPaired } from '../../../common/devices/device-status.ts';
import type { Device } from '../../../common/records/device.ts';
import type { CompanyDoor } from './mesh-hooks.ts';

/** A PC that this one keeps a link with. It is asked at each door and at each call, for a right may end while a link is up. */
export function mayLink(device: Device | undefined, company?: CompanyDoor): device is Device & { publicKey: string } {
  if (!device?.publicKey || device.kind !== 'pc' || device.self || device.revokedAt !== undefined) return false;
  if (!isPaired(device) || device.joinedAs === 'colleague') return false;
  return !company?.isRemoved(device.publicKey);
}
