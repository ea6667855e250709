import { eachField, jsonObject, numberOrUndefined, orNull, type Row, toJson } from '../../../common/columns.ts';
import { humanId } from '../../../common/ids.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { UserEntry, UserKind } from '../../../common/records/numbers.ts';
import { toldFacts, type UserFacts } from '../../../common/records/user-facts.ts';
import type { Database } from '../database.ts';
import { givenBefore } from './given-before.ts';
import { nextAfter, topIn } from './next-number.ts';

export interface UserRow {
  n: number;
  ref: string;
  kind: UserKind;
  addedAt: number;
  addedBy?: number;
  facts?: UserFacts;
}

export function userRows(db: Database): UserRow[] {
  return db.all('SELECT * FROM users ORDER BY n').map(userFromRow);
}

export function userRow(db: Database, n: number): UserRow | undefined {
  const row = db.get('SELECT * FROM users WHERE n = ?', [n]);
  return row && userFromRow(row);
}

export function userNumberOf(db: Database, ref: string | undefined): number | undefined {
  return db.get<{ n: number }>('SELECT n FROM users WHERE ref = ?', [orNull(ref)])?.n;
}

export function ceoNumber(db: Database): number {
  return userNumberOf(db, humanId) ?? 1;
}

/**
 * The PCs of a company take turns at the numbers: two that are apart then give none twice, and no ids have to move when
 * they meet again.
 */
function nextUserNumber(db: Database): number {
  const top = Math.max(topIn(db, 'users'), givenBefore(db).user ?? 0);
  const pcs = db.all("SELECT self FROM devices WHERE kind = 'pc' AND n NOT NULL AND revoked_at IS NULL ORDER BY n");
  const turn = pcs.findIndex(({ self }) => self === 1);
  const isTurn = (n: number) => turn < 0 || n % pcs.length === turn;
  return nextAfter(top, (n) => !isTurn(n) || userRow(db, n) !== undefined);
}

/** Gives the next number; a ref that has one keeps it. */
export function addUser(db: Database, user: Omit<UserRow, 'n' | 'facts'>): number {
  const known = userNumberOf(db, user.ref);
  if (known !== undefined) return known;
  const n = user.ref === humanId && !userRow(db, 1) ? 1 : nextUserNumber(db);
  insertUser(db, { ...user, n });
  return n;
}

/** Adds an entry of a peer's list under its own number, and says whether its ref was new. */
export function addListedUser(db: Database, entry: UserEntry): boolean {
  if (userNumberOf(db, entry.ref) !== undefined) return false;
  insertUser(db, entry);
  writeUserFacts(db, entry.ref, entry);
  return true;
}

function insertUser(db: Database, { n, ref, kind, addedAt, addedBy }: Omit<UserRow, 'facts'>): void {
  const sql = 'INSERT INTO users (n, ref, kind, added_at, added_by) VALUES (?, ?, ?, ?, ?)';
  db.run(sql, [n, ref, kind, addedAt, orNull(addedBy)]);
}

/** A PC that was just added does not know the owner's name yet, and says this. Nobody is called that. */
export const unnamedOwner = 'CEO';

/** What another PC says of a user, and whether that is news. One that knows no name takes none away. */
export function writeUserFacts(db: Database, ref: string, told: UserFacts): boolean {
  const said = toldFacts({ ...told });
  if (!said.name) return false;
  const isUnnamed = ref === humanId && said.name === unnamedOwner;
  // Versions before 0.3.61 don't say since when somebody leads the company.
  const isUndated = said.role === 'ceo' && said.roleSince === undefined;
  const known =
    isUnnamed || isUndated ? readFacts(db.get('SELECT facts FROM users WHERE ref = ?', [ref])?.facts) : undefined;
  const name = (isUnnamed && known?.name) || said.name;
  const roleSince = isUndated && known?.role === 'ceo' ? known.roleSince : said.roleSince;
  const facts = toJson({ ...said, name, roleSince });
  return db.run('UPDATE users SET facts = :facts WHERE ref = :ref AND facts IS NOT :facts', { facts, ref }).changes > 0;
}

function userFromRow(row: Row): UserRow {
  return eachField<UserRow>({
    n: Number(row.n),
    ref: String(row.ref),
    kind: row.kind === 'ai' ? 'ai' : 'human',
    addedAt: Number(row.added_at),
    addedBy: numberOrUndefined(row.added_by),
    facts: readFacts(row.facts),
  });
}

function readFacts(stored: unknown): UserFacts | undefined {
  const facts = jsonObject<JsonObject>(stored);
  return typeof facts?.name === 'string' ? toldFacts(facts) : undefined;
}
