import { dropUndefined, numberOrUndefined } from '../../../common/columns.ts';
import { newId } from '../../../common/ids.ts';
import { unturned } from '../../../common/text/unturned.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { maxDeviceName } from '../../../common/written-limits.ts';
import type { Database } from '../database.ts';
import { addBrowserDevice } from './add-browser-device.ts';
import { colleagueOfToken, findToken, insertKey, insertToken, markTokenUsed, type ProvenKey } from './token-rows.ts';

const tokenOfColleague = "json_valid(scope) AND scope ->> 'personId' = :personId";
const tokenOrInviteOfColleague = `kind IN ('person', 'person-invite') AND ${tokenOfColleague}`;
const liveDevice = "revoked_at IS NULL AND status <> 'revoked'";
const clientOfColleague = "kind IN ('phone', 'browser') AND json_valid(allow) AND allow ->> 'personId' = :personId";

/** The bearer tokens of the organisation's people, each tied to a browser device of that person. */
export class ColleagueTokens {
  constructor(
    private readonly db: Database,
    private readonly clock: Clock,
  ) {}

  issue(personId: string, deviceName: string): { token: string; tokenId: string; deviceId: string } {
    const at = this.clock.now();
    const deviceId = newId('dev', at);
    const name = deviceName.slice(0, maxDeviceName);
    return this.db.tx(() => {
      const issued = insertToken(this.db, { kind: 'person', deviceId, scope: { personId }, name, at });
      addBrowserDevice(this.db, { deviceId, name, at, personId });
      return { ...issued, deviceId };
    });
  }

  /** For a device that the company knows already. */
  issueFor(personId: string, { id, name }: { id: string; name: string }): string {
    const at = this.clock.now();
    return insertToken(this.db, { kind: 'person', deviceId: id, scope: { personId }, name, at }).token;
  }

  /** The browser's key in the place of such a token. */
  addKey(key: ProvenKey, personId: string, { id, name }: { id: string; name: string }): void {
    const at = this.clock.now();
    insertKey(this.db, key, { kind: 'person', deviceId: id, scope: { personId }, name, at });
  }

  authenticate(token: unknown): { personId: string; deviceId: string; tokenId: string } | undefined {
    const row = findToken(this.db, 'person', token);
    const personId = row && colleagueOfToken(row);
    if (!personId || !row.device_id || row.revoked_at !== null) return undefined;
    const now = this.clock.now();
    markTokenUsed(this.db, row, now);
    this.seen(row.device_id, now);
    return { personId, deviceId: row.device_id, tokenId: row.id };
  }

  /** The device had then all that this PC had to show on it. */
  seen(deviceId: string, at: number): void {
    this.db.run(`UPDATE devices SET last_seen_at = ? WHERE id = ? AND ${liveDevice}`, [at, deviceId]);
  }

  isRevoked(token: unknown): boolean {
    const row = findToken(this.db, 'person', token);
    return row !== undefined && row.revoked_at !== null;
  }

  live(tokenId: string): boolean {
    const sql = "SELECT 1 FROM tokens WHERE id = ? AND kind = 'person' AND revoked_at IS NULL";
    return this.db.get(sql, [tokenId]) !== undefined;
  }

  deviceLive(deviceId: string): boolean {
    return this.db.get(`SELECT 1 FROM devices WHERE id = ? AND ${liveDevice}`, [deviceId]) !== undefined;
  }

  devices(personId: string): { id: string; name: string; createdAt: number; lastSeenAt?: number }[] {
    return this.db
      .all(`SELECT * FROM devices WHERE ${clientOfColleague} AND ${liveDevice} ORDER BY paired_at`, { personId })
      .map((row) =>
        dropUndefined({
          id: String(row.id),
          name: unturned(row.name) || 'Phone',
          createdAt: Number(row.paired_at ?? 0),
          lastSeenAt: numberOrUndefined(row.last_seen_at),
        }),
      );
  }

  /** Counts the tokens and device rows it changed: 0 means that this person has no such device. */
  revokeDevice(personId: string, deviceId: string): number {
    const params = { personId, deviceId, now: this.clock.now() };
    return this.db.tx(() => {
      const tokens = this.db.run(
        `UPDATE tokens SET revoked_at = :now
         WHERE device_id = :deviceId AND kind = 'person' AND revoked_at IS NULL AND ${tokenOfColleague}`,
        params,
      );
      const devices = this.db.run(
        `UPDATE devices SET status = 'revoked', revoked_at = :now
         WHERE id = :deviceId AND revoked_at IS NULL AND ${clientOfColleague}`,
        params,
      );
      return tokens.changes + devices.changes;
    });
  }

  revokeAll(personId: string): number {
    const sql = `UPDATE tokens SET revoked_at = :now WHERE revoked_at IS NULL AND ${tokenOrInviteOfColleague}`;
    return this.db.run(sql, { personId, now: this.clock.now() }).changes;
  }

  removeAll(personId: string): number {
    return this.db.run(`DELETE FROM tokens WHERE ${tokenOrInviteOfColleague}`, { personId }).changes;
  }
}
