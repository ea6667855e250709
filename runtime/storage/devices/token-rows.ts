import type { TokenKind } from '../../../common/app-token.ts';
import { jsonObject, orNull, toJson } from '../../../common/columns.ts';
import { newId } from '../../../common/ids.ts';
import type { JsonObject } from '../../../common/json.ts';
import { newToken } from '../../../machine/companies/new-token.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import type { Database } from '../database.ts';

type StoredKind = Exclude<TokenKind, 'runtime'>;

export interface TokenRow {
  id: string;
  device_id: string | null;
  kind: string;
  scope: string;
  name: string | null;
  created_at: number;
  expires_at: number | null;
  last_used_at: number | null;
  revoked_at: number | null;
}

/** Stores only the hash: the returned text exists nowhere else. */
export function insertToken(
  db: Database,
  { kind, deviceId, scope, name, at }: { kind: StoredKind; deviceId: string; scope: object; name?: string; at: number },
): { token: string; tokenId: string } {
  const token = newToken(kind);
  const tokenId = newId('tok', at);
  db.run(
    `INSERT INTO tokens (id, device_id, kind, hash, scope, name, created_at)
     VALUES (:tokenId, :deviceId, :kind, :hash, :scope, :name, :at)`,
    { tokenId, deviceId, kind, hash: sha256Hex(token), scope: toJson(scope), name: orNull(name), at },
  );
  return { token, tokenId };
}

/** The row of a presented token, revoked or not. */
export function findToken(db: Database, kind: StoredKind, token: unknown): TokenRow | undefined {
  if (typeof token !== 'string' || token.length < 20 || token.length > 200) return undefined;
  return db.get<TokenRow>('SELECT * FROM tokens WHERE hash = ? AND kind = ?', [sha256Hex(token), kind]);
}

/** Whether it opens or ever opened anything here. */
export function isIssuedToken(db: Database, token: string): boolean {
  return db.get('SELECT 1 FROM tokens WHERE hash = ?', [sha256Hex(token)]) !== undefined;
}

export function tokenById(db: Database, kind: StoredKind, id: string): TokenRow | undefined {
  return db.get<TokenRow>('SELECT * FROM tokens WHERE id = ? AND kind = ?', [id, kind]);
}

export function markTokenUsed(db: Database, id: string, at: number): void {
  db.run('UPDATE tokens SET last_used_at = ? WHERE id = ?', [at, id]);
}

export function personOfToken(row: TokenRow): string | undefined {
  const personId = jsonObject<JsonObject>(row.scope)?.personId;
  return typeof personId === 'string' && personId ? personId : undefined;
}

/** With which the device calls now. */
export function liveTokenOf(db: Database, deviceId: string, now: number): TokenRow | undefined {
  const sql = `SELECT * FROM tokens WHERE device_id = ? AND kind IN ('device', 'person') AND revoked_at IS NULL
    AND (expires_at IS NULL OR expires_at > ?) ORDER BY kind = 'person' DESC`;
  return db.get<TokenRow>(sql, [deviceId, now]);
}
