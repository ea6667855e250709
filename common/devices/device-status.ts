/**
 * Whether a device with each status is paired. "online" is what is there now: a PC by its link with this one, a phone by its app or
 * an open page, a browser by an open page. PCs alone are "connecting".
 */
const paired = { online: true, offline: true, connecting: true, pairing: false, revoked: false };

export type DeviceStatus = keyof typeof paired;

export function isPaired({ status }: { status: DeviceStatus }): boolean {
  return paired[status];
}
