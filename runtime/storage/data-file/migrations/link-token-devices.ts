import { jsonObject, orUndefined, toJson } from '../../../../common/columns.ts';
import type { JsonObject } from '../../../../common/json.ts';
import type { Database } from '../../database.ts';
import { addBrowserDevice } from '../../devices/add-browser-device.ts';
import { colleagueOfToken, type TokenRow } from '../../devices/token-rows.ts';

/** Every live token gets its device row, and a person's phone or browser learns whose it is. */
export function linkTokenDevices(db: Database): void {
  const tokens = db.all<TokenRow & { device_id: string }>(
    `SELECT * FROM tokens WHERE kind IN ('device', 'person') AND revoked_at IS NULL AND device_id IS NOT NULL
     ORDER BY created_at`,
  );
  for (const token of tokens) {
    const personId = token.kind === 'person' ? colleagueOfToken(token) : undefined;
    addBrowserDevice(db, {
      deviceId: token.device_id,
      name: token.name ?? '',
      at: token.created_at,
      lastSeenAt: orUndefined(token.last_used_at),
      personId,
    });
    if (personId) giveToPerson(db, token.device_id, personId);
  }
}

function giveToPerson(db: Database, deviceId: string, personId: string): void {
  const device = db.get(
    `SELECT allow FROM devices
     WHERE id = ? AND kind IN ('phone', 'browser') AND revoked_at IS NULL AND status <> 'revoked'`,
    [deviceId],
  );
  const allow = jsonObject<JsonObject>(device?.allow);
  if (!device || allow?.personId) return;
  db.run(
    `UPDATE devices SET allow = :allow, user_n = coalesce((SELECT n FROM users WHERE ref = :personId), user_n)
     WHERE id = :deviceId`,
    { allow: toJson({ ...allow, personId }), personId, deviceId },
  );
}
