import type { Services } from '../../services.ts';
import { DeviceStore } from '../../storage/devices/device-store.ts';

/** For a `device` parameter: none means here. */
export function isThisPc({ db }: Services, deviceId: string | undefined): boolean {
  return deviceId === undefined || deviceId === new DeviceStore(db).self()?.id;
}
