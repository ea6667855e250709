import type { DeviceView } from '../../../../../common/records/device.ts';
import { hasMeetingServer } from '../../../data/devices.ts';
import { updateState } from '../../../data/load/store-state.ts';
import { isOwnPc } from '../../../data/whose-pcs.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { newestAbove } from './pc-versions.ts';
import { hasOwnWakePath } from './wake-pc.ts';

/** What a PC's row offers to do. */
export function pcAction(device: DeviceView, devices: readonly DeviceView[]): 'update' | 'wake' | undefined {
  if (canUpdate(device, devices)) return canCall('system.update') ? 'update' : undefined;
  return canWake(device) && canCall('devices.wake') ? 'wake' : undefined;
}

/** The person's PCs that an update would bring further. */
export function pcsToUpdate(devices: readonly DeviceView[]): DeviceView[] {
  return canCall('system.update') ? devices.filter((device) => canUpdate(device, devices)) : [];
}

function canUpdate(device: DeviceView, devices: readonly DeviceView[]): boolean {
  const isReady = ['available', 'downloaded'].includes(updateState.value?.status ?? '');
  if (device.self && isReady) return true;
  if (!isOwnPc(device)) return false;
  return device.outdated !== undefined || (device.status === 'online' && newestAbove(device, devices) !== undefined);
}

function canWake(device: DeviceView): boolean {
  const isAsleep = isOwnPc(device) && !device.self && device.status === 'offline' && !device.outdated;
  return isAsleep && Boolean(device.caps.wakeKey) && ((rpc.isOpen && hasMeetingServer.value) || hasOwnWakePath());
}
