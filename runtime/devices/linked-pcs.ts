import { dropUndefined } from '../../common/columns.ts';
import { linkRole } from '../../common/devices/link-role.ts';
import type { LinkedPc } from '../../common/records/company.ts';
import type { Device } from '../../common/records/device.ts';
import { cleanName } from '../../common/text/clean-name.ts';
import type { Services } from '../services.ts';

/** The company's other PCs, as agents are told of them. */
export function linkedPcs({ pcs, devices }: Services): LinkedPc[] {
  return pcs.linked().map((pc) => linkedPc(pc, devices.isOnline(pc.id)));
}

export function linkedPc(pc: Device, online = false): LinkedPc {
  const isColleagues = linkRole(pc) === 'employee' || undefined;
  return dropUndefined({ n: pc.n, name: cleanName(pc.name), online, isColleagues });
}
