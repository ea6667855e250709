/** Whether a device with each status is paired. */
const paired = { online: true, offline: true, connecting: true, pairing: false, revoked: false };

export type DeviceStatus = keyof typeof paired;

export function isPaired({ status }: { status: DeviceStatus }): boolean {
  return paired[status];
}
