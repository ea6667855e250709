import { linkRole } from '../../../common/devices/link-role.ts';
import { asObject, asText } from '../../../common/json.ts';
import { systemClock } from '../../../common/time/clock.ts';
import { deviceIdentityPlace, replacedIdentitiesPlace } from '../../devices/device-identity.ts';
import { keyWasLost, type LostKey } from '../../devices/lost-key.ts';
import type { Database } from '../../storage/database.ts';
import { DeviceStore } from '../../storage/devices/device-store.ts';
import { KvStore } from '../../storage/kv-store.ts';
import { noteStaying } from '../../sync/records/lost-records.ts';
import { movedHere } from './after-restore.ts';
import { forgetIdentity } from './keep-identity.ts';
import { isKnownMachine } from './moved-data.ts';

/** The company stays on its PC, which lost its key. It goes on there as a new device, and the others have to join it anew. */
export function forgetLostIdentity(db: Database): void {
  const kv = new KvStore(db);
  const now = Date.now();
  const replaced = [replacedIdentitiesPlace, deviceIdentityPlace].flatMap(([ns, key]) => kv.get(ns, key) ?? []);
  db.tx(() => {
    const others = new DeviceStore(db, systemClock).list().filter(({ self }) => !self);
    const roles = new Set(others.filter(({ kind }) => kind === 'pc').map(linkRole));
    const lost: LostKey = {
      hadPcs: roles.has('ceo'),
      hadColleagues: roles.has('employee'),
      hadEmployer: roles.has('employer'),
      known: others.some(({ kind }) => kind !== 'pc'),
      // A copy has no key either, and the PC that it comes from may go on with its agents.
      agentsStay: roles.has('ceo') && isKnownMachine(kv),
    };
    const formerId = asText(asObject(kv.get(...deviceIdentityPlace)).deviceId);
    const here = 'device_id IS NULL OR device_id IN (SELECT id FROM devices WHERE self = 1)';
    const agentIds = db.all(`SELECT id FROM agents WHERE ${here}`).map(({ id }) => String(id));
    forgetIdentity(db);
    if (lost.agentsStay) noteStaying(db, { agentIds, formerId }, now);
    kv.delete(...movedHere);
    kv.set(...replacedIdentitiesPlace, replaced, now);
    kv.set(...keyWasLost, lost, now);
  });
}
