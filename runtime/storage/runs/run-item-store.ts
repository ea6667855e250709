import { orNull, toJson } from '../../../common/columns.ts';
import type { NothingElse } from '../../../common/nothing-else.ts';
import { type RunItem, runItemFromRow } from '../../../common/records/run.ts';
import type { Database, SqlParams } from '../database.ts';

/** The name of the notes that say whom a run is for. */
export const forColleagues = 'For colleagues';

const runsAtOnce = 500;
const itemsAtOnce = 100;
const shortChars = 2000;
const maxShortTexts = 1000;

export interface ItemChoice {
  kinds?: readonly RunItem['kind'][];
  /** Without what the tools were given and gave back, which is nearly all of a long run. */
  brief?: boolean;
  fromSeq?: number;
}

export class RunItemStore {
  constructor(private readonly db: Database) {}

  get(id: string): RunItem | undefined {
    return this.#items('SELECT * FROM run_items WHERE id = ?', [id])[0];
  }

  byKey(idemKey: string): RunItem | undefined {
    return this.#items('SELECT * FROM run_items WHERE idem_key = ?', [idemKey])[0];
  }

  ofRun(runId: string, { kinds, brief, fromSeq = 0 }: ItemChoice = {}): RunItem[] {
    const data = brief ? "json_remove(data, '$.args', '$.output') AS data" : 'data';
    const sql = `SELECT id, run_id, seq, kind, name, ${data}, effect_status, created_at FROM run_items
      WHERE run_id = :runId AND seq >= :fromSeq AND (:kinds IS NULL OR kind IN (SELECT value FROM json_each(:kinds))) ORDER BY seq`;
    return this.#items(sql, { runId, fromSeq, kinds: kinds ? toJson(kinds) : null });
  }

  count(runId: string): number {
    return Number(this.db.get('SELECT count(*) AS n FROM run_items WHERE run_id = ?', [runId])?.n);
  }

  callsBy(runId: string, effectStatus: RunItem['effectStatus']): RunItem[] {
    const sql = `SELECT * FROM run_items WHERE run_id = ? AND kind = 'tool_call' AND effect_status = ? ORDER BY seq`;
    return this.#items(sql, [runId, effectStatus]);
  }

  /** What the newest calls of a run were given and gave back, but for long texts. */
  shortTexts(runId: string): string[] {
    const sql = `SELECT part.value AS text FROM run_items, json_tree(data) AS part
      WHERE run_id = ? AND kind IN ('tool_call', 'tool_result') AND part.type = 'text' AND length(part.value) <= ${shortChars}
      ORDER BY seq DESC LIMIT ${maxShortTexts}`;
    return this.db.all<{ text: string }>(sql, [runId]).map(({ text }) => text);
  }

  /** The notes of this name that were written after a time, in each run's order. */
  notesOf(runIds: readonly string[], name: string, after: number): RunItem[] {
    const sql = `SELECT * FROM run_items WHERE run_id IN (SELECT value FROM json_each(?))
      AND kind = 'note' AND name = ? AND created_at > ? ORDER BY run_id, seq`;
    return this.#items(sql, [toJson(runIds), name, after]);
  }

  /** Nothing when there is no such run. */
  append(item: Omit<RunItem, 'seq'> & { idemKey?: string }): RunItem | undefined {
    const { id, runId, kind, name, data, effectStatus, idemKey, createdAt, ...others } = item;
    others satisfies NothingElse;
    return this.#items(
      `INSERT INTO run_items (id, run_id, seq, kind, name, data, effect_status, idem_key, created_at)
       SELECT ?, id, (SELECT COALESCE(max(seq), 0) + 1 FROM run_items WHERE run_id = runs.id), ?, ?, ?, ?, ?, ?
       FROM runs WHERE id = ? RETURNING *`,
      [id, kind, orNull(name), toJson(data), effectStatus, orNull(idemKey), createdAt, runId],
    )[0];
  }

  update({ id, data, effectStatus }: RunItem): void {
    this.db.run('UPDATE run_items SET data = ?, effect_status = ? WHERE id = ?', [toJson(data), effectStatus, id]);
  }

  /** In pieces that are soon looked through, of which many may be empty. */
  *runsEndedBefore(cutoff: number): Generator<string[]> {
    const last = Number(this.db.get('SELECT max(rowid) AS last FROM runs')?.last ?? 0);
    const sql = `SELECT id FROM runs WHERE rowid > :after AND rowid <= :after + ${runsAtOnce}
      AND ended_at < :cutoff AND status NOT IN ('running', 'queued')`;
    for (let after = 0; after < last; after += runsAtOnce)
      yield this.db.all<{ id: string }>(sql, { after, cutoff }).map(({ id }) => id);
  }

  /**
   * Deletes some of the runs' items and gives them; none once all are gone. A step whose effect is not known stays, and so
   * does whom the run was for: what it began may still go on.
   */
  deleteSome(runIds: readonly string[]): { outputBlob: string | null }[] {
    const sql = `DELETE FROM run_items WHERE id IN (
        SELECT id FROM run_items WHERE run_id IN (SELECT value FROM json_each(?))
          AND COALESCE(effect_status, 'none') NOT IN ('pending', 'unknown') AND name IS NOT '${forColleagues}' LIMIT ${itemsAtOnce})
      RETURNING data ->> '$.outputBlob' AS outputBlob`;
    return this.db.all(sql, [toJson(runIds)]);
  }

  /** Gives the items it changed. */
  pendingToUnknown(runId: string): RunItem[] {
    const sql =
      "UPDATE run_items SET effect_status = 'unknown' WHERE run_id = ? AND effect_status = 'pending' RETURNING *";
    return this.#items(sql, [runId]);
  }

  #items(sql: string, params: SqlParams): RunItem[] {
    return this.db.all(sql, params).map(runItemFromRow);
  }
}
