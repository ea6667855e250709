import { deviceIdentityPlace, replacedIdentitiesPlace } from '../../devices/device-identity.ts';
import { keyWasLost } from '../../devices/lost-key.ts';
import type { Database } from '../../storage/database.ts';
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
    const kinds = db.all('SELECT DISTINCT kind FROM devices WHERE self = 0 AND revoked_at IS NULL');
    // A copy has no key either, and the PC that it comes from may go on with its agents.
    const agentsStay = isKnownMachine(kv);
    const lost = {
      agentsStay,
      known: kinds.some(({ kind }) => kind !== 'pc'),
      hadPcs: kinds.some(({ kind }) => kind === 'pc'),
    };
    const agentsHere = db.all(`SELECT id FROM agents
      WHERE device_id IS NULL OR device_id IN (SELECT id FROM devices WHERE self = 1)`);
    forgetIdentity(db);
    // A copy has no key either, and the PC that it comes from may go on with them.
    if (isKnownMachine(kv))
      noteStaying(
        db,
        agentsHere.map(({ id }) => String(id)),
        now,
      );
    kv.delete(...movedHere);
    kv.set(...replacedIdentitiesPlace, replaced, now);
    kv.set(...keyWasLost, lost, now);
  });
}
