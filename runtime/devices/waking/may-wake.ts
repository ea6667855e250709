import { linkRole } from '../../../common/devices/link-role.ts';
import type { Device } from '../../../common/records/device.ts';
import type { Services } from '../../services.ts';
import { relationOf } from '../company/relations.ts';
import { mayLink } from '../mesh/may-link.ts';
import type { CompanyDoor } from '../mesh/mesh-hooks.ts';

/** The PCs of the company's leadership wake each other. */
export function isWakeable(
  device: Device | undefined,
  company?: CompanyDoor,
): device is Device & { publicKey: string } {
  return mayLink(device, company) && linkRole(device) === 'ceo';
}

/** Whose word starts the app on this PC while it is closed. */
export function mayWakeThisPc(
  { numbers, devices }: Pick<Services, 'numbers' | 'devices'>,
  device: Device,
): device is Device & { publicKey: string } {
  const { company } = devices.hooks;
  if (device.kind === 'pc') return isWakeable(device, company);
  const own = numbers.self()?.user;
  if (device.kind !== 'phone' || !device.publicKey || device.revokedAt !== undefined) return false;
  if (device.status === 'revoked' || company?.isRemoved(device.publicKey)) return false;
  if (own === undefined || device.user === undefined) return false;
  return linkRole(relationOf(numbers, own, device.user)) === 'ceo';
}
