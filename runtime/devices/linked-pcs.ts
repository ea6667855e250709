import { dropUndefined } from '../../common/columns.ts';
import { linkRole } from '../../common/devices/link-role.ts';
import type { LinkedPc } from '../../common/records/company.ts';
import type { Device } from '../../common/records/device.ts';
import { cleanName } from '../../common/text/clean-name.ts';
import type { Services } from '../services.ts';
import type { Database } from '../storage/database.ts';
import { seatOf } from '../sync/members/seat.ts';

/** The company's other PCs, as agents are told of them. */
export function linkedPcs({ pcs, devices, db }: Services): LinkedPc[] {
  return pcs.linked().map((pc) => linkedPc(db, pc, devices.isOnline(pc.id)));
}

export function linkedPc(db: Database, pc: Device, online = false): LinkedPc {
  // Whoever was made a CEO later has still only what was shared with them.
  const isColleagues = linkRole(pc) === 'employee' || seatOf(db, pc.n ?? 0)?.personId !== undefined || undefined;
  return dropUndefined({ n: pc.n, name: cleanName(pc.name), online, isColleagues });
}
