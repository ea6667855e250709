import { asObject, isPlainObject } from '../../../../../common/json.ts';
import type { DeviceView } from '../../../../../common/records/device.ts';
import { keptDevicesKey } from '../../../data/offline/offline-store.ts';
import { idbKv } from '../../../foundation/storage/idb-kv.ts';

const version = 1;
const maxDevices = 200;

export function keepDevices(list: readonly DeviceView[]): void {
  idbKv?.set(keptDevicesKey, { v: version, at: Date.now(), list }).catch(() => {});
}

export async function readKeptDevices(): Promise<DeviceView[]> {
  const { v, list } = asObject(await idbKv?.get(keptDevicesKey).catch(() => undefined));
  const devices: unknown[] = v === version && Array.isArray(list) ? list : [];
  return devices.filter(isDevice).slice(0, maxDevices);
}

function isDevice(value: unknown): value is DeviceView {
  const { id, name, status, kind, caps, fingerprint } = asObject(value);
  const hasTexts = [id, name, status, fingerprint].every((text) => typeof text === 'string');
  return hasTexts && ['pc', 'phone', 'browser'].includes(String(kind)) && isPlainObject(caps);
}
