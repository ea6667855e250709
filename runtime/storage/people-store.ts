import { clamp } from '../../common/clamp.ts';
import { jsonObject, orNull, textOrUndefined, toJson } from '../../common/columns.ts';
import type { JsonObject } from '../../common/json.ts';
import type { NothingElse } from '../../common/nothing-else.ts';
import { personOrder } from '../../common/org/list-orders.ts';
import { type AuditEntry, maxAuditEntries, type Person, personFromRow } from '../../common/records/person.ts';
import type { Database } from './database.ts';
import type { OnThisPc } from './on-this-pc.ts';

export class PeopleStore {
  constructor(private readonly db: Database) {}

  get(id: string): Person | undefined {
    const row = this.db.get('SELECT * FROM people WHERE id = ?', [id]);
    return row && personFromRow(row);
  }

  /** The owner first; revoked people too. */
  list(): Person[] {
    return this.db.all('SELECT * FROM people').map(personFromRow).sort(personOrder);
  }

  reports(managerId: string): Person[] {
    const sql = 'SELECT * FROM people WHERE manager_id = ? ORDER BY name COLLATE NOCASE';
    return this.db.all(sql, [managerId]).map(personFromRow);
  }

  save(person: Person): void {
    const { id, name, title, avatar, managerId, status, createdAt, updatedAt, joinedAt, revokedAt, ...rights } = person;
    const { role, roleSince, owner, scopes: limits, asMember, devices: _, fromEmployer: __, ...others } = rights;
    others satisfies NothingElse;
    // The role has no column: it travels in the scopes. Only an older app's record of a member doesn't say since when.
    const since = roleSince ?? (role === 'ceo' ? undefined : createdAt);
    const seesPrivate = limits.spaces === 'all' && { private: true };
    const scopes = owner ? limits : { ...limits, ...seesPrivate, ...(role !== 'member' && { role }), asMember, since };
    const row = {
      name,
      title,
      avatar: toJson(avatar),
      manager_id: orNull(managerId),
      scopes: toJson(scopes),
      status,
      updated_at: updatedAt,
      joined_at: orNull(joinedAt),
      revoked_at: orNull(revokedAt),
    };
    const columns = Object.keys(row);
    this.db.run(
      `INSERT INTO people (id, created_at, ${columns}) VALUES (:id, :createdAt, ${columns.map((name) => `:${name}`)})
       ON CONFLICT (id) DO UPDATE SET ${columns.map((name) => `${name} = excluded.${name}`)}`,
      { id, createdAt, ...row },
    );
  }

  remove(id: string): void {
    this.db.tx(() => {
      this.db.run('DELETE FROM people_audit WHERE person_id = ?', [id]);
      this.db.run('DELETE FROM people WHERE id = ?', [id]);
    });
  }

  audit(personId: string, at: number, actor: string, action: string, details: JsonObject = {}): void {
    const sql = 'INSERT INTO people_audit (person_id, at, actor, action, details) VALUES (?, ?, ?, ?, ?)';
    this.db.run(sql, [personId, at, actor, action, toJson(details)]);
  }

  /** The newest first. */
  auditOf(personId: string, limit = 100, skip = 0): OnThisPc<AuditEntry[]> {
    const sql = 'SELECT * FROM people_audit WHERE person_id = ? ORDER BY at DESC, id DESC LIMIT +? OFFSET +?';
    const onThisPc = this.db.all(sql, [personId, clamp(limit, 1, maxAuditEntries), skip]).map((row) => ({
      at: Number(row.at),
      actor: String(row.actor),
      action: String(row.action),
      details: jsonObject<JsonObject>(row.details) ?? {},
    }));
    return { onThisPc };
  }
}

/** False too when the table cannot be read: in doubt nobody has access. */
export function isActivePerson(db: Database, id: string): boolean {
  try {
    return db.get("SELECT 1 FROM people WHERE id = ? AND status <> 'revoked'", [id]) !== undefined;
  } catch {
    return false;
  }
}

export function personManagerId(db: Database, id: string): string | undefined {
  try {
    return textOrUndefined(db.get('SELECT manager_id FROM people WHERE id = ?', [id])?.manager_id);
  } catch {
    return undefined;
  }
}

/** The chats in which the person is a current member. */
export function chatsOfPerson(db: Database, personId: string): Set<string> {
  const rows = db.all('SELECT conversation_id FROM members WHERE member_id = ? AND left_at IS NULL', [personId]);
  return new Set(rows.map((row) => String(row.conversation_id)));
}

export function chatsLeftByPerson(db: Database, personId: string, since = 0): string[] {
  const rows = db.all('SELECT conversation_id FROM members WHERE member_id = ? AND left_at >= ?', [personId, since]);
  return rows.map((row) => String(row.conversation_id));
}
