import { clamp } from '../../common/clamp.ts';
import { jsonObject, textOrUndefined, toJson } from '../../common/columns.ts';
import type { JsonObject } from '../../common/json.ts';
import { personOrder } from '../../common/org/list-orders.ts';
import {
  type AuditEntry,
  maxAuditEntries,
  type Person,
  personFromRow,
  personRow,
} from '../../common/records/person.ts';
import type { Database } from './database.ts';
import type { OnThisPc } from './on-this-pc.ts';
import { insertRow, type TableForm, updateRow } from './write-row.ts';

const peopleTable: TableForm<Person> = {
  table: 'people',
  lasting: ['created_at'],
  read: personFromRow,
  store: personRow,
};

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
    if (this.db.get('SELECT 1 FROM people WHERE id = ?', [person.id])) updateRow(this.db, peopleTable, person);
    else insertRow(this.db, 'people', personRow(person));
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
