import {
  eachField,
  jsonList,
  jsonObject,
  jsonOrNull,
  numberOrUndefined,
  orNull,
  type Row,
  textOrUndefined,
  toJson,
} from '../../../common/columns.ts';
import { newId } from '../../../common/ids.ts';
import type { NothingElse } from '../../../common/nothing-else.ts';
import type { Database } from '../../storage/database.ts';
import { nobodysWords, storedWords, type WhoseWords } from '../../visibility/whose-words.ts';
import { type ClaimedWake, rulesOfReason, type Unsigned, type Wake, type WakeReason, type WakeTrips } from './wake.ts';
import { movedWakeId, wakeKeyPrefix } from './wake-ids.ts';
import { mailOriginJson, originFromRow } from './wake-origin.ts';

export interface WakeScope {
  taskId?: string;
  conversationId?: string;
  reason?: WakeReason;
  /** Of its origin. */
  source?: string;
}

const waiting = 'claimed_at IS NULL';
const inTurn = 'ORDER BY due_at, created_at, rowid';
const underKeyId = `agent_id = :agentId AND ${waiting} AND (id = :id OR id GLOB :id || '_*')`;

/** The table `wakes`. Only `WakeQueue` writes through it. */
export class WakeStore {
  constructor(private readonly db: Database) {}

  get(id: string): Wake | undefined {
    const row = this.db.get('SELECT * FROM wakes WHERE id = ?', [id]);
    return row && wakeFromRow(row);
  }

  /** Writes a waiting wake, replacing a stored wake of the same id. */
  put(wake: Wake): void {
    const { id, agentId, conversationId, taskId, reason, note, dueAt, createdAt, attempts, origin, ...rest } = wake;
    const { wokenBy, trips, coalesceKey, idleReturns, claimedAt: _, ...others } = rest;
    others satisfies NothingElse;
    this.db.run(
      `INSERT INTO wakes (id, agent_id, conversation_id, task_id, reason, note, due_at, created_at, attempts,
         source, source_label, mail_origin, woken_by, trips, coalesce_key, idle_returns)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
       ON CONFLICT (id) DO UPDATE SET conversation_id = excluded.conversation_id, task_id = excluded.task_id,
         reason = excluded.reason, note = excluded.note, due_at = excluded.due_at, created_at = excluded.created_at,
         attempts = excluded.attempts, source = excluded.source, source_label = excluded.source_label,
         mail_origin = excluded.mail_origin, woken_by = excluded.woken_by,
         trips = excluded.trips, coalesce_key = excluded.coalesce_key, idle_returns = excluded.idle_returns`,
      [
        id,
        agentId,
        orNull(conversationId),
        orNull(taskId),
        reason,
        orNull(note),
        Math.round(dueAt),
        createdAt,
        attempts,
        orNull(origin?.source),
        orNull(origin?.label),
        mailOriginJson(origin),
        toJson(wokenBy),
        jsonOrNull(trips),
        orNull(coalesceKey),
        orNull(idleReturns),
      ],
    );
  }

  /** Gives the claimed wake, or nothing when somebody else holds it. */
  claim(id: string, claimedId: string, now: number): ClaimedWake | undefined {
    const row = this.db.get(
      `UPDATE wakes SET id = ?, claimed_at = ?, attempts = attempts + 1 WHERE id = ? AND ${waiting} RETURNING *`,
      [claimedId, now, id],
    );
    return row && { ...wakeFromRow(row), claimedAt: now };
  }

  /** After other records' ids have moved, of which these ids are made: each wake is found by its key again. */
  renameWaiting(): void {
    const rename = (from: string, to: string) => this.db.run('UPDATE wakes SET id = ? WHERE id = ?', [to, from]);
    const sql = `SELECT id, agent_id, coalesce_key FROM wakes WHERE ${waiting} AND id GLOB '${wakeKeyPrefix}*'`;
    const moved = this.db.all(sql).flatMap((row) => {
      const [id, key] = [String(row.id), textOrUndefined(row.coalesce_key)];
      // One from an older version is known by nothing, and must not be taken for that of an agent with its former id.
      const to = key === undefined ? newId('wk') : movedWakeId(id, String(row.agent_id), key);
      return to === id ? [] : [{ id, to, between: newId('wk') }];
    });
    // Two may take each other's place.
    for (const { id, between } of moved) rename(id, between);
    for (const { to, between } of moved) rename(between, to);
  }

  delete(id: string): void {
    this.db.run('DELETE FROM wakes WHERE id = ?', [id]);
  }

  deleteWaiting(agentId: string, { taskId, conversationId, reason, source }: WakeScope): boolean {
    const scope = { task_id: taskId, conversation_id: conversationId, reason, source };
    const conditions = Object.keys(scope).map((column) => `AND (:${column} IS NULL OR ${column} = :${column})`);
    const sql = `DELETE FROM wakes WHERE agent_id = :agentId AND ${waiting} ${conditions.join(' ')}`;
    const values = Object.fromEntries(Object.entries(scope).map(([column, value]) => [column, orNull(value)]));
    return this.db.run(sql, { agentId, ...values }).changes > 0;
  }

  hasKeyId(agentId: string, id: string): boolean {
    return this.db.get(`SELECT 1 FROM wakes WHERE ${underKeyId}`, { agentId, id }) !== undefined;
  }

  deleteKeyId(agentId: string, id: string): boolean {
    return this.db.run(`DELETE FROM wakes WHERE ${underKeyId}`, { agentId, id }).changes > 0;
  }

  /** Gives the agent of every wake that went. */
  deleteOfTask(taskId: string, reasons: readonly WakeReason[] | undefined): string[] {
    const sql = `DELETE FROM wakes WHERE task_id = :taskId AND ${waiting}
      AND (:reasons IS NULL OR reason IN (SELECT value FROM json_each(:reasons))) RETURNING agent_id`;
    return this.db.all(sql, { taskId, reasons: reasons ? toJson(reasons) : null }).map((row) => String(row.agent_id));
  }

  countWaiting(agentId?: string): number {
    const sql = `SELECT COUNT(*) AS n FROM wakes WHERE ${waiting}`;
    const row = agentId === undefined ? this.db.get(sql) : this.db.get(`${sql} AND agent_id = ?`, [agentId]);
    return Number(row?.n);
  }

  countTriedOrDue(now: number): number {
    const sql = `SELECT COUNT(*) AS n FROM wakes WHERE ${waiting} AND (attempts > 0 OR due_at <= ?)`;
    return Number(this.db.get(sql, [now])?.n);
  }

  list(agentId: string): Wake[] {
    return this.db.all(`SELECT * FROM wakes WHERE agent_id = ? ${inTurn}`, [agentId]).map(wakeFromRow);
  }

  /** Whether the agent has still to read a line of somebody outside the team, or was answered by one. */
  isForPerson({ agentId, conversationId, reason }: Wake): boolean {
    const sql = `SELECT 1 FROM messages m JOIN members u ON u.conversation_id = m.conversation_id
      WHERE u.member_id = ? AND u.left_at IS NULL AND m.conversation_id = ? AND m.seq > u.read_seq
        AND m.author_kind IN ('human', 'external')`;
    if (rulesOfReason(reason).person === 'waits') return true;
    return this.db.get(sql, [agentId, orNull(conversationId)]) !== undefined;
  }

  waiting(agentIds: readonly string[]): Wake[] {
    const sql = `SELECT * FROM wakes WHERE agent_id IN (SELECT value FROM json_each(?)) AND +${waiting} ${inTurn}`;
    return this.db.all(sql, [toJson(agentIds)]).map(wakeFromRow);
  }

  claimed(): Wake[] {
    return this.db.all(`SELECT * FROM wakes WHERE claimed_at IS NOT NULL ${inTurn}`).map(wakeFromRow);
  }

  /** Those that an older version wrote without saying whose words they were, or that lost it. */
  unsigned(): Unsigned<Wake>[] {
    const sql = "SELECT * FROM wakes WHERE woken_by IS NULL OR woken_by = '[]'";
    return this.db.all(sql).map((row) => ({ ...wakeFromRow(row), wokenBy: undefined }));
  }

  sign(id: string, wokenBy: WhoseWords): void {
    this.db.run('UPDATE wakes SET woken_by = ? WHERE id = ?', [toJson(wokenBy), id]);
  }

  dueIds(agentId: string, now: number): string[] {
    const sql = `SELECT id FROM wakes WHERE agent_id = ? AND ${waiting} AND due_at <= ? ${inTurn}`;
    return this.db.all(sql, [agentId, now]).map((row) => String(row.id));
  }

  agentsDue(after: number, upTo: number): string[] {
    const sql = `SELECT DISTINCT agent_id FROM wakes WHERE ${waiting} AND due_at > ? AND due_at <= ?`;
    return this.db
      .all(sql, [after, upTo])
      .map((row) => String(row.agent_id))
      .sort();
  }

  /** Moves what is due later by `ms`, or by as much as it was made at a time still to come. Gives those that moved. */
  bringForward(ms: number, now: number, upTo: number): { agentId: string; dueAt: number }[] {
    const sql = `UPDATE wakes SET due_at = MAX(:now, due_at - MAX(:ms, created_at - :now)), created_at = MIN(:now, created_at)
      WHERE ${waiting} AND due_at > :now AND due_at <= :upTo AND MAX(:ms, created_at - :now) > 0 RETURNING agent_id, due_at`;
    return this.db
      .all(sql, { ms, now, upTo })
      .map((row) => ({ agentId: String(row.agent_id), dueAt: Number(row.due_at) }));
  }

  nextDueAfter(time: number): number | undefined {
    const row = this.db.get(`SELECT MIN(due_at) AS at FROM wakes WHERE ${waiting} AND due_at > ?`, [time]);
    return numberOrUndefined(row?.at);
  }
}

function wakeFromRow(row: Row): Wake {
  return eachField({
    id: String(row.id),
    agentId: String(row.agent_id),
    reason: row.reason as WakeReason,
    conversationId: textOrUndefined(row.conversation_id),
    taskId: textOrUndefined(row.task_id),
    note: textOrUndefined(row.note),
    origin: originFromRow(row),
    wokenBy: storedWords(jsonList(row.woken_by)) ?? nobodysWords,
    trips: jsonObject<WakeTrips>(row.trips),
    coalesceKey: textOrUndefined(row.coalesce_key),
    dueAt: Number(row.due_at),
    createdAt: Number(row.created_at),
    claimedAt: numberOrUndefined(row.claimed_at),
    attempts: Number(row.attempts),
    idleReturns: numberOrUndefined(row.idle_returns),
  });
}
