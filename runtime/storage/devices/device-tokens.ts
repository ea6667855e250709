import { dropUndefined, jsonList, orUndefined } from '../../../common/columns.ts';
import type { Clock } from '../../../common/time/clock.ts';
import type { Database } from '../database.ts';
import { findToken, insertKey, insertToken, markTokenUsed, ProvenKey, type TokenRow } from './token-rows.ts';

const hereMark = 'here';
const deviceScope = ['todo', 'chat', 'tasks', 'settings', 'manage', 'permissions'];

/** The bearer tokens of the owner's phones and browsers. */
export class DeviceTokens {
  constructor(
    private readonly db: Database,
    private readonly clock: Clock,
  ) {}

  /** A token that is `here` signs in on this computer alone, and as the person at it. */
  issueDevice(deviceId: string, name?: string, here = false): string {
    return insertToken(this.db, this.#details(deviceId, name, here)).token;
  }

  /** The browser's key in the place of such a token. */
  addKey(key: ProvenKey, deviceId: string, name?: string, here = false): void {
    insertKey(this.db, key, this.#details(deviceId, name, here));
  }

  /** Ends all ways in of the browser on this computer that had this key. Gives its device id. */
  endKeyHere(key: string | undefined): string | undefined {
    const row = key ? findToken(this.db, 'device', new ProvenKey(key)) : undefined;
    if (!row?.device_id || row.revoked_at !== null || !isHere(row)) return undefined;
    this.db.run("DELETE FROM tokens WHERE device_id = ? AND kind = 'device' AND revoked_at IS NULL", [row.device_id]);
    return row.device_id;
  }

  authenticate(token: unknown): { kind: 'device'; deviceId: string; here?: true } | undefined {
    const row = findToken(this.db, 'device', token);
    const now = this.clock.now();
    if (!row?.device_id || row.revoked_at !== null) return undefined;
    if (row.expires_at !== null && row.expires_at <= now) return undefined;
    markTokenUsed(this.db, row, now);
    return dropUndefined({ kind: 'device', deviceId: row.device_id, here: isHere(row) || undefined });
  }

  isRevoked(token: unknown): boolean {
    const row = findToken(this.db, 'device', token);
    return row !== undefined && row.revoked_at !== null;
  }

  /** Revokes the device's tokens of every kind and counts them. */
  revokeDevice(deviceId: string): number {
    const sql = 'UPDATE tokens SET revoked_at = ? WHERE device_id = ? AND revoked_at IS NULL';
    return this.db.run(sql, [this.clock.now(), deviceId]).changes;
  }

  devices(): { deviceId: string; name?: string; createdAt: number; lastUsedAt?: number }[] {
    return this.db
      .all<TokenRow & { device_id: string }>(
        `SELECT * FROM tokens WHERE kind = 'device' AND revoked_at IS NULL AND device_id IS NOT NULL
         ORDER BY created_at`,
      )
      .map((row) =>
        dropUndefined({
          deviceId: row.device_id,
          name: row.name || undefined,
          createdAt: row.created_at,
          lastUsedAt: orUndefined(row.last_used_at),
        }),
      );
  }

  #details(deviceId: string, name: string | undefined, here: boolean) {
    const scope = here ? [...deviceScope, hereMark] : deviceScope;
    return { kind: 'device', deviceId, scope, name, at: this.clock.now() } as const;
  }
}

function isHere({ scope }: TokenRow): boolean {
  return jsonList<string>(scope).includes(hereMark);
}
