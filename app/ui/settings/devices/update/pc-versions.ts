import { compareVersions } from '../../../../../common/compare-versions.ts';
import type { DeviceView } from '../../../../../common/records/device.ts';

/** Of a PC: "1.3.0", or "1.2.0 – behind Studio PC 1.3.0". */
export function versionText(device: DeviceView, devices: readonly DeviceView[]): string | undefined {
  const version = versionOf(device);
  const newest = newestAbove(device, devices);
  return newest ? `${version} – behind ${newest.name} ${versionOf(newest)}` : version;
}

/** The PC with the newest version, when that is newer than this one's. */
export function newestAbove(device: DeviceView, devices: readonly DeviceView[]): DeviceView | undefined {
  if (!versionOf(device)) return undefined;
  const newest = devices.reduce((best, other) => (isNewer(other, best) ? other : best), device);
  return newest === device ? undefined : newest;
}

function isNewer(a: DeviceView, b: DeviceView): boolean {
  return a.status !== 'revoked' && compareVersions(versionOf(a) ?? '', versionOf(b) ?? '') > 0;
}

function versionOf({ kind, caps }: DeviceView): string | undefined {
  return kind === 'pc' ? caps.version : undefined;
}
