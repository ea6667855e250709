import { canCall } from '../../foundation/link/session.ts';
import { isPcWindow } from '../../foundation/platform.ts';
import { ConnectionSection } from './connection/connection-section.tsx';
import { DeviceSection } from './list/device-section.tsx';
import { AddDeviceSection } from './pairing/add-device-section.tsx';
import { ThisDeviceSection } from './this-device/this-device-section.tsx';

export function DevicesPage() {
  return (
    <>
      {!isPcWindow && <ThisDeviceSection />}
      <AddDeviceSection />
      {canCall('devices.list') && <DeviceSection />}
      {canCall('settings.update') && canCall('remote.relay') && <ConnectionSection />}
    </>
  );
}
