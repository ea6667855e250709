import type { Device } from '../../../common/records/device.ts';

export type LinkablePhone = Device & { publicKey: string };

/** A phone whose app links with this PC by a key of its own, as against one that only opens the web app. */
export function isLinkablePhone(device: Device | undefined): device is LinkablePhone {
  if (!device?.publicKey || device.kind !== 'phone' || device.self) return false;
  return device.revokedAt === undefined && device.status !== 'revoked';
}
