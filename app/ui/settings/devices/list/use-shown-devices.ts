import { useEffect, useState } from 'preact/hooks';
import { asObject, isPlainObject } from '../../../../../common/json.ts';
import type { DeviceView } from '../../../../../common/records/device.ts';
import { useList } from '../../../controls/hooks/use-list.ts';
import { deviceList } from '../../../data/devices.ts';
import { keptDevicesKey } from '../../../data/offline/offline-store.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { isPcWindow } from '../../../foundation/platform.ts';
import { idbKv } from '../../../foundation/storage/idb-kv.ts';

/** The live list, or on a phone or in a browser that has no link, the one of the last visit. */
export function useShownDevices() {
  const { data, error, loading } = useList(deviceList);
  const [kept, setKept] = useState<DeviceView[]>([]);
  const isLoaded = deviceList.loaded.value;
  const isLive = isLoaded && rpc.isOpen;

  useEffect(() => {
    if (!isPcWindow) void readKeptDevices().then(setKept);
  }, []);
  useEffect(() => {
    if (isLive && !isPcWindow) keepDevices(data);
  }, [isLive, data]);

  const devices = isLoaded ? data : kept;
  return { devices: isLive || isPcWindow ? devices : devices.map(outOfReach), error, loading };
}

/** Without a link, the page talks to none of the PCs. */
function outOfReach(device: DeviceView): DeviceView {
  if (device.kind !== 'pc') return device;
  const isLinked = device.status === 'online' || device.status === 'connecting';
  return { ...device, self: false, status: isLinked ? 'offline' : device.status };
}

const version = 1;
const maxDevices = 200;

function keepDevices(list: readonly DeviceView[]): void {
  idbKv?.set(keptDevicesKey, { v: version, at: Date.now(), list }).catch(() => {});
}

async function readKeptDevices(): Promise<DeviceView[]> {
  const { v, list } = asObject(await idbKv?.get(keptDevicesKey).catch(() => undefined));
  const devices: unknown[] = v === version && Array.isArray(list) ? list : [];
  return devices.filter(isDevice).slice(0, maxDevices);
}

function isDevice(value: unknown): value is DeviceView {
  const { id, name, status, kind, caps, fingerprint } = asObject(value);
  const hasTexts = [id, name, status, fingerprint].every((text) => typeof text === 'string');
  return hasTexts && ['pc', 'phone', 'browser'].includes(String(kind)) && isPlainObject(caps);
}
