import type { TokenKind } from '../../../common/app-token.ts';
import { jsonObject, orNull, toJson } from '../../../common/columns.ts';
import { newId } from '../../../common/ids.ts';
import type { JsonObject } from '../../../common/json.ts';
import { newToken } from '../../../machine/companies/new-token.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import type { Database } from '../database.ts';

type StoredKind = Exclude<TokenKind, 'runtime'>;

/**
 * The public key of a browser that has proved that it holds the private one. To let one in, only the handshake of its
 * line makes it.
 */
export class ProvenKey {
  constructor(readonly text: string) {}
}

/** What a browser or a program signs in with. */
export type AccessProof = string | ProvenKey;

/** Stands in the place of a token's hash. No hash looks like it, so the key by itself opens nothing. */
const keyPrefix = 'x25519:';
/** Several tabs may each bring one at the same time. */
const maxUnusedKeys = 8;

export interface TokenRow {
  id: string;
  device_id: string | null;
  kind: string;
  hash: string;
  scope: string;
  name: string | null;
  created_at: number;
  expires_at: number | null;
  last_used_at: number | null;
  revoked_at: number | null;
}

interface NewToken {
  kind: StoredKind;
  deviceId: string;
  scope: object;
  name?: string;
  at: number;
}

/** Stores only the hash: the returned text exists nowhere else. */
export function insertToken(db: Database, details: NewToken): { token: string; tokenId: string } {
  const token = newToken(details.kind);
  return { token, tokenId: insertRow(db, sha256Hex(token), details) };
}

/** Lets a browser in by its key, as the row of its token let it in. The token ends with the first use of the key. */
export function insertKey(db: Database, key: ProvenKey, details: NewToken): void {
  insertRow(db, keyPrefix + key.text, details);
  // The token could bring in ever new ones until one is used.
  const unused = `device_id = :deviceId AND hash LIKE '${keyPrefix}%' AND last_used_at IS NULL AND revoked_at IS NULL`;
  const newest = `SELECT id FROM tokens WHERE ${unused} ORDER BY created_at DESC, rowid DESC LIMIT ${maxUnusedKeys}`;
  db.run(`DELETE FROM tokens WHERE ${unused} AND id NOT IN (${newest})`, { deviceId: details.deviceId });
}

function insertRow(db: Database, hash: string, { kind, deviceId, scope, name, at }: NewToken): string {
  const tokenId = newId('tok', at);
  db.run(
    `INSERT INTO tokens (id, device_id, kind, hash, scope, name, created_at)
     VALUES (:tokenId, :deviceId, :kind, :hash, :scope, :name, :at)`,
    { tokenId, deviceId, kind, hash, scope: toJson(scope), name: orNull(name), at },
  );
  return tokenId;
}

/** The row of a presented token or proven key, revoked or not. */
export function findToken(db: Database, kind: StoredKind, shown: unknown): TokenRow | undefined {
  const hash = shown instanceof ProvenKey ? keyPrefix + shown.text : hashOf(shown);
  return hash ? db.get<TokenRow>('SELECT * FROM tokens WHERE hash = ? AND kind = ?', [hash, kind]) : undefined;
}

function hashOf(token: unknown): string | undefined {
  return typeof token === 'string' && token.length >= 20 && token.length <= 200 ? sha256Hex(token) : undefined;
}

/** The hash of the browser's token whose own hash that is. */
export function hashOfMark(db: Database, mark: unknown): string | undefined {
  const sql = `SELECT hash FROM tokens WHERE kind IN ('device', 'person') AND hash NOT LIKE '${keyPrefix}%'`;
  const all = db.all<Pick<TokenRow, 'hash'>>(sql);
  return all.find(({ hash }) => sha256Hex(hash) === mark)?.hash;
}

/** Of the browser, if it has one that works. */
export function liveKeyOf(db: Database, deviceId: string, now: number): ProvenKey | undefined {
  const hash = liveTokenOf(db, deviceId, now)?.hash;
  return hash?.startsWith(keyPrefix) ? new ProvenKey(hash.slice(keyPrefix.length)) : undefined;
}

/** Whether it opens or ever opened anything here. */
export function isIssuedToken(db: Database, token: string): boolean {
  return db.get('SELECT 1 FROM tokens WHERE hash = ?', [sha256Hex(token)]) !== undefined;
}

export function tokenById(db: Database, kind: StoredKind, id: string): TokenRow | undefined {
  return db.get<TokenRow>('SELECT * FROM tokens WHERE id = ? AND kind = ?', [id, kind]);
}

export function markTokenUsed(db: Database, { id, device_id, hash, last_used_at }: TokenRow, at: number): void {
  if (last_used_at === null && hash.startsWith(keyPrefix)) {
    // Another tab may have brought a key of its own, which stays.
    const former = `device_id = ? AND kind IN ('device', 'person') AND hash NOT LIKE '${keyPrefix}%'`;
    db.run(`DELETE FROM tokens WHERE ${former} AND revoked_at IS NULL`, [device_id]);
  }
  db.run('UPDATE tokens SET last_used_at = ? WHERE id = ?', [at, id]);
}

export function colleagueOfToken(row: TokenRow): string | undefined {
  const personId = jsonObject<JsonObject>(row.scope)?.personId;
  return typeof personId === 'string' && personId ? personId : undefined;
}

/** With which the device calls now. */
export function liveTokenOf(db: Database, deviceId: string, now: number): TokenRow | undefined {
  const sql = `SELECT * FROM tokens WHERE device_id = ? AND kind IN ('device', 'person') AND revoked_at IS NULL
    AND (expires_at IS NULL OR expires_at > ?) ORDER BY kind = 'person' DESC, hash LIKE '${keyPrefix}%' DESC`;
  return db.get<TokenRow>(sql, [deviceId, now]);
}
