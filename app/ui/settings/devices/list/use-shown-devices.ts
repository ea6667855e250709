import { useEffect, useState } from 'preact/hooks';
import type { DeviceView } from '../../../../../common/records/device.ts';
import { useList } from '../../../controls/hooks/use-list.ts';
import { deviceList } from '../../../data/devices.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { isPcWindow } from '../../../foundation/platform.ts';
import { keepDevices, readKeptDevices } from './kept-devices.ts';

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
