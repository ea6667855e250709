import { boolToInt, eachField, numberOrUndefined, orNull, textOrUndefined, toJson } from '../../../common/columns.ts';
import { humanId } from '../../../common/ids.ts';
import { asNumber } from '../../../common/json.ts';
import { type Schedule, type ScheduleRun, scheduleFromRow } from '../../../common/records/schedule.ts';
import type { Database, SqlValue } from '../../storage/database.ts';
import type { OnThisPc } from '../../storage/on-this-pc.ts';

export interface ScheduleFilter {
  conversationId?: string;
  ownerId?: string;
  taskId?: string;
  /** Without those that have ended or are paused, which a company gathers over the years. */
  active?: boolean;
  /** Of the ended ones, only those that did something since. */
  endedSince?: number;
}

/** What a pass leaves of a schedule whose planned time it takes. */
interface Take {
  nextAt?: number;
  lastAt: number;
  addRuns: number;
  active: boolean;
  lease: string;
}

const keptRuns = 30;
const dueAt = "max(next_at, coalesce(payload ->> '$.openUntil', 0))";
const personsPosts = `owner_id = '${humanId}' AND kind = 'message'`;
const groupConditions = { all: 'TRUE', others: `NOT (${personsPosts})`, none: 'FALSE' };

/** "others" are all but the person's own scheduled messages. */
export type ScheduleGroup = keyof typeof groupConditions;

/** The tables `schedules` and `schedule_runs`. */
export class ScheduleStore {
  constructor(private readonly db: Database) {}

  get(id: string): Schedule | undefined {
    const row = this.db.get('SELECT * FROM schedules WHERE id = ?', [id]);
    return row && scheduleFromRow(row);
  }

  insert(schedule: Schedule): void {
    const { taskId, kind, createdAt } = schedule;
    this.db.run(
      `INSERT INTO schedules (id, owner_id, conversation_id, task_id, kind, title, spec, payload, next_at, last_at,
         runs, active, created_at)
       VALUES (:id, :ownerId, :conversationId, :taskId, :kind, :title, :spec, :payload, :nextAt, :lastAt,
         :runs, :active, :createdAt)`,
      { ...savedColumns(schedule), taskId: orNull(taskId), kind, createdAt },
    );
  }

  save(schedule: Schedule): void {
    this.db.run(
      `UPDATE schedules SET owner_id = :ownerId, conversation_id = :conversationId, title = :title, spec = :spec, payload = :payload,
         next_at = :nextAt, last_at = :lastAt, runs = :runs, active = :active WHERE id = :id`,
      savedColumns(schedule),
    );
  }

  /** A compare-and-set: of all passes and processes that try for one planned time, one gets true. */
  take(id: string, plannedAt: number, { nextAt, lastAt, addRuns, active, lease }: Take): boolean {
    const sql = `UPDATE schedules SET next_at = ?, last_at = ?, runs = runs + ?, active = ?, lease = ?
      WHERE id = ? AND active = 1 AND next_at = ?`;
    return this.db.run(sql, [orNull(nextAt), lastAt, addRuns, boolToInt(active), lease, id, plannedAt]).changes > 0;
  }

  setNextAt(id: string, nextAt: number | undefined): void {
    this.db.run('UPDATE schedules SET next_at = ? WHERE id = ?', [orNull(nextAt), id]);
  }

  /** By id, of an agent's schedules that end after so many runs. */
  runsMade(ownerId: string): Record<string, number> {
    const sql = `SELECT id, runs FROM schedules WHERE owner_id = ? AND active = 1 AND runs > 0 AND spec ->> '$.maxRuns' > 0`;
    return Object.fromEntries(this.db.all(sql, [ownerId]).map(({ id, runs }) => [String(id), Number(runs)]));
  }

  /** Those that another PC has made count too. */
  takeUpRuns(ownerId: string, runs: Record<string, unknown>): void {
    const sql = 'UPDATE schedules SET runs = max(runs, ?) WHERE id = ? AND owner_id = ?';
    for (const [id, made] of Object.entries(runs)) this.db.run(sql, [asNumber(made) ?? 0, id, ownerId]);
  }

  deactivate(id: string): void {
    this.db.run('UPDATE schedules SET active = 0, next_at = NULL WHERE id = ?', [id]);
  }

  delete(id: string): boolean {
    return this.db.run('DELETE FROM schedules WHERE id = ?', [id]).changes > 0;
  }

  /** Of one that fired on another PC, its rule alone tells here when that was. */
  list({ conversationId, ownerId, taskId, active, endedSince = 0 }: ScheduleFilter = {}): Schedule[] {
    const sql = `SELECT * FROM schedules
      WHERE ${active ? 'active = 1' : 'TRUE'} AND (:chatId IS NULL OR conversation_id = :chatId) AND (:ownerId IS NULL OR owner_id = :ownerId)
        AND (:taskId IS NULL OR task_id = :taskId)
        AND (active = 1 OR instr(payload, '"pausedBy"') OR coalesce(last_at, max(created_at, coalesce(spec ->> '$.until', spec ->> '$.at', 0))) >= :endedSince)
      ORDER BY active DESC, COALESCE(next_at, 9e15), created_at`;
    const params = { chatId: orNull(conversationId), ownerId: orNull(ownerId), taskId: orNull(taskId), endedSince };
    return this.db.all(sql, params).map(scheduleFromRow);
  }

  due(now: number, limit = 100, group: ScheduleGroup = 'all'): Schedule[] {
    const sql = `SELECT * FROM schedules WHERE active = 1 AND ${dueAt} <= ? AND ${groupConditions[group]}
      ORDER BY next_at LIMIT +?`;
    return this.db.all(sql, [now, limit]).map(scheduleFromRow);
  }

  nextAt(group: ScheduleGroup = 'all'): number | undefined {
    const sql = `SELECT MIN(${dueAt}) AS at FROM schedules WHERE active = 1 AND ${groupConditions[group]}`;
    return numberOrUndefined(this.db.get(sql)?.at);
  }

  activeCount(ownerId: string): number {
    return Number(this.db.get('SELECT COUNT(*) AS n FROM schedules WHERE active = 1 AND owner_id = ?', [ownerId])?.n);
  }

  recentRuns(id: string): OnThisPc<ScheduleRun[]> {
    const onThisPc = this.db
      .all(`SELECT * FROM schedule_runs WHERE schedule_id = ? ORDER BY id DESC LIMIT ${keptRuns}`, [id])
      .map((row) =>
        eachField<ScheduleRun>({
          plannedAt: Number(row.planned_at),
          handledAt: Number(row.handled_at),
          status: row.status as ScheduleRun['status'],
          reason: textOrUndefined(row.reason),
        }),
      );
    return { onThisPc };
  }

  recordRuns(id: string, runs: readonly ScheduleRun[]): void {
    this.db.tx(() => {
      for (const { plannedAt, handledAt, status, reason } of runs.slice(-keptRuns)) {
        this.db.run(
          'INSERT INTO schedule_runs (schedule_id, planned_at, handled_at, status, reason) VALUES (?, ?, ?, ?, ?)',
          [id, plannedAt, handledAt, status, orNull(reason)],
        );
      }
      this.db.run(
        `DELETE FROM schedule_runs WHERE schedule_id = :id
           AND id <= (SELECT id FROM schedule_runs WHERE schedule_id = :id ORDER BY id DESC LIMIT 1 OFFSET ${keptRuns})`,
        { id },
      );
    });
  }

  /**
   * Whether the chat holds this schedule's line for that planned time or a later one. Those still to come are of a clock
   * that was ahead.
   */
  posted(id: string, chatId: string, plannedAt: number, now: number): boolean {
    const sql = `SELECT 1 FROM messages WHERE conversation_id = ? AND instr(meta, '"plannedAt"')
      AND meta ->> 'scheduleId' = ? AND meta ->> 'plannedAt' BETWEEN ? AND ?`;
    return this.db.get(sql, [chatId, id, plannedAt, Math.max(plannedAt, now)]) !== undefined;
  }

  /** How many of the schedule's lines for earlier times the chat holds, whichever PC posted them. */
  countPosted(id: string, chatId: string, before: number): number {
    const sql = `SELECT COUNT(*) AS n FROM messages WHERE conversation_id = ? AND instr(meta, '"plannedAt"')
      AND meta ->> 'scheduleId' = ? AND meta ->> 'plannedAt' < ?`;
    return Number(this.db.get(sql, [chatId, id, before])?.n);
  }

  /** Of a schedule's planned times, those that it remembers to have carried out. */
  hasRun(id: string): (plannedAt: number) => boolean {
    const sql = `SELECT 1 FROM schedule_runs WHERE schedule_id = ? AND planned_at = ? AND status IN ('sent', 'wake-queued')`;
    return (plannedAt) => this.db.get(sql, [id, plannedAt]) !== undefined;
  }

  /** What was planned for after the one time, and carried out when the clock showed more than the other, is still to come. Gives it. */
  uncountEarly(planned: number, handled: number): { id: string; plannedAt: number }[] {
    const sql = `UPDATE schedule_runs SET status = 'skipped', reason = 'Came too early, by a wrong clock'
      WHERE planned_at > ? AND handled_at > ? AND status IN ('sent', 'wake-queued')
      RETURNING schedule_id AS id, planned_at AS plannedAt`;
    return this.db.all<{ id: string; plannedAt: number }>(sql, [planned, handled]);
  }

  /** Those that were carried out, ended or made at a time that is still to come; with `planned` all that have a next time. */
  setAhead(now: number, { planned }: { planned: boolean }): Schedule[] {
    const sql = `SELECT * FROM schedules
      WHERE MAX(COALESCE(last_at, 0), created_at) > :now OR (:planned AND active = 1 AND next_at > :now)`;
    return this.db.all(sql, { now, planned: boolToInt(planned) }).map(scheduleFromRow);
  }
}

/** Who paused it stands in the payload. The others are written once. */
type Saved = Exclude<keyof Schedule, 'pausedBy' | 'taskId' | 'kind' | 'createdAt'>;

function savedColumns(schedule: Schedule): Record<Saved, SqlValue> {
  return {
    id: schedule.id,
    ownerId: schedule.ownerId,
    conversationId: orNull(schedule.conversationId),
    title: schedule.title,
    spec: toJson(schedule.spec),
    payload: toJson({ ...schedule.payload, pausedBy: schedule.pausedBy }),
    nextAt: orNull(schedule.nextAt),
    lastAt: orNull(schedule.lastAt),
    runs: schedule.runs,
    active: boolToInt(schedule.active),
  };
}
