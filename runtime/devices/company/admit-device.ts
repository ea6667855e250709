import { errorText } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { isCeo, isIn, liveDevice } from './company-rights.ts';
import { rowWithinRights } from './entries-within-rights.ts';
import { settleDeviceRows } from './relations.ts';
import { type DeviceRow, readSignedRow } from './signed-formats.ts';
import { tellOfNewDevice } from './tell-of-new-device.ts';

export interface Newcomer {
  publicKey: string;
  deviceId: string;
  kind: DeviceRow['kind'];
}

/**
 * Takes in a device that this one has not heard of, or whose voucher has gone, on the word of a company device that
 * signed for it. Says whether it now belongs to the company.
 */
export async function admitDevice(
  services: Pick<Services, 'numbers' | 'people' | 'pcs' | 'clock' | 'log' | 'notifications'>,
  door: { isGone(key: string): boolean },
  rows: readonly JsonObject[],
  { publicKey, deviceId, kind }: Newcomer,
): Promise<boolean> {
  const { numbers, people, pcs, clock, log } = services;
  const known = numbers.deviceByKey(publicKey);
  if (door.isGone(publicKey) || (known ? known.ref !== deviceId : pcs.store.get(deviceId))) return false;
  if (known && isIn(numbers, known)) return false;
  const words = rows.flatMap((row) => readSignedRow(row) ?? []);
  const admission = words
    .filter(({ device }) => device.key === publicKey && device.ref === deviceId && device.kind === kind)
    .flatMap((word) => rowWithinRights(numbers, word, clock.now()) ?? [])[0];
  if (!admission) return false;
  const { device, user } = admission;
  // By their keys, since numbers may have moved meanwhile.
  const numberOf = (key: string) => numbers.deviceByKey(key)?.n;
  const vouch = () => numbers.setAddedBy([numberOf(publicKey) ?? 0], numberOf(admission.voucher));
  if (known) {
    vouch();
    return liveDevice(numbers, publicKey) !== undefined;
  }
  try {
    await numbers.answer({
      users: user ? [{ ...user, status: 'active' }] : [],
      devices: [{ ...device, commOnly: device.commOnly === true }],
    });
  } catch (error) {
    log.warn('a device row from a hello was not taken', { deviceId, error: errorText(error) });
    return false;
  }
  vouch();
  // The numbers wait until agents pause, and a removal may have come meanwhile.
  if (door.isGone(publicKey)) pcs.store.patch(deviceId, { status: 'revoked', revokedAt: clock.now() });
  settleDeviceRows(services, [{ key: publicKey }]);
  const isNew = liveDevice(numbers, publicKey) !== undefined;
  if (isNew) {
    const voucher = numbers.deviceByKey(admission.voucher);
    log.info('device taken from its signed row', { deviceId, by: voucher?.n });
    if (user && isCeo(numbers.user(numbers.self()?.user ?? 0)))
      guarded(log, 'a newcomer was not listed', () => people.adopt(user));
    tellOfNewDevice(services, deviceId, voucher?.name);
  }
  return isNew;
}
