import { OstrelError } from '../../../common/errors.ts';
import type { Services } from '../../services.ts';
import { DeviceStore } from '../../storage/devices/device-store.ts';

/** For a `device` parameter: none means here. */
export function isThisPc({ db }: Services, deviceId: string | undefined): boolean {
  return deviceId === undefined || deviceId === new DeviceStore(db).self()?.id;
}

/** Files of another PC travel over the device link, which this runtime does not have. */
export function requireThisPc(services: Services, deviceId: string | undefined): void {
  if (isThisPc(services, deviceId)) return;
  throw new OstrelError('unavailable', 'Linked PCs are not available in this runtime.');
}
