import { errorText } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { Services } from '../../services.ts';
import { liveDevice, rowWithinRights } from './company-rights.ts';
import { settleDeviceRows } from './relations.ts';
import { type DeviceRow, readSignedRow } from './signed-formats.ts';

interface Newcomer {
  publicKey: string;
  deviceId: string;
  kind: DeviceRow['kind'];
}

/**
 * Takes in a device that this one has not heard of, on the word of a company device that signed for it. Says whether it
 * now belongs to the company.
 */
export async function admitDevice(
  services: Pick<Services, 'numbers' | 'pcs' | 'clock' | 'log'>,
  rows: readonly JsonObject[],
  { publicKey, deviceId, kind }: Newcomer,
  isRemoved: (key: string) => boolean,
): Promise<boolean> {
  const { numbers, pcs, clock, log } = services;
  if (isRemoved(publicKey) || numbers.deviceByKey(publicKey) || pcs.store.get(deviceId)) return false;
  const words = rows.flatMap((row) => readSignedRow(row) ?? []);
  const row = words
    .filter(({ device }) => device.key === publicKey && device.ref === deviceId && device.kind === kind)
    .flatMap((word) => rowWithinRights(numbers, word, clock.now()) ?? [])[0];
  if (!row) return false;
  const { device, user, by } = row;
  try {
    await numbers.answer({
      users: user ? [{ ...user, status: 'active' }] : [],
      devices: [{ ...device, commOnly: device.commOnly === true }],
    });
  } catch (error) {
    log.warn('a device row from a hello was not taken', { deviceId, error: errorText(error) });
    return false;
  }
  // The numbers wait until agents pause, and a removal may have come meanwhile.
  if (isRemoved(publicKey)) pcs.store.patch(deviceId, { status: 'revoked', revokedAt: clock.now() });
  settleDeviceRows(services, [{ key: publicKey }]);
  const isIn = liveDevice(numbers, publicKey) !== undefined;
  if (isIn) log.info('device taken from its signed row', { deviceId, by: numbers.deviceByKey(by)?.n });
  return isIn;
}
