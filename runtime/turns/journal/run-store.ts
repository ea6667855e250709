import { clamp } from '../../../common/clamp.ts';
import { dropUndefined, jsonObject, orNull, orUndefined, type Row, toJson } from '../../../common/columns.ts';
import type { Run } from '../../../common/records/run.ts';
import type { Database, SqlParams } from '../../storage/database.ts';
import type { OnThisPc } from '../../storage/on-this-pc.ts';
import { mailOriginJson, originFromRow } from '../../tasks/wakes/wake-origin.ts';

/** The fields that are stored as they are. */
const columns = {
  id: 'id',
  agentId: 'agent_id',
  trigger: 'trigger',
  status: 'status',
  conversationId: 'conversation_id',
  taskId: 'task_id',
  splitId: 'split_id',
  engine: 'engine',
  model: 'model',
  effort: 'effort',
  accountId: 'account_id',
  deviceId: 'device_id',
  startedAt: 'started_at',
  endedAt: 'ended_at',
  inputTokens: 'input_tokens',
  outputTokens: 'output_tokens',
  cachedTokens: 'cached_tokens',
  cacheWriteTokens: 'cache_write_tokens',
  modelCalls: 'model_calls',
  costUsd: 'cost_usd',
  costBasis: 'cost_basis',
  notionalUsd: 'notional_usd',
  error: 'error',
  summary: 'summary',
} satisfies Record<Exclude<keyof Run, 'origin' | 'route'>, string>;

const fields = Object.keys(columns) as (keyof typeof columns)[];
const names = [...Object.values(columns), 'route', 'source', 'source_label', 'mail_origin'].map((name) => `"${name}"`);
const saveSql = `INSERT INTO runs (${names.join()}) VALUES (${names.map(() => '?').join()})
  ON CONFLICT (id) DO UPDATE SET ${names.slice(1).map((name) => `${name} = excluded.${name}`)}`;

const maxList = 500;

export class RunStore {
  constructor(private readonly db: Database) {}

  get(id: string): Run | undefined {
    return this.#runs('SELECT * FROM runs WHERE id = ?', [id])[0];
  }

  /** By model, how many of the company's newest runs it had. */
  modelUses(): Map<string, number> {
    const rows = this.db.all<{ model: string; uses: number }>(
      `SELECT model, COUNT(*) AS uses FROM (SELECT model FROM runs ORDER BY rowid DESC LIMIT 512)
       WHERE model IS NOT NULL GROUP BY model`,
    );
    return new Map(rows.map(({ model, uses }) => [model, uses]));
  }

  save(run: Run): void {
    const { route, origin } = run;
    this.db.run(saveSql, [
      ...fields.map((field) => orNull(run[field])),
      route ? toJson(route) : null,
      orNull(origin?.source),
      orNull(origin?.label),
      mailOriginJson(origin),
    ]);
  }

  /** Newest first. `topLevel` leaves out the runs of split parts. `before`: a time, or a run's id. */
  listByAgent(
    agentId: string,
    limit: number,
    filter: { topLevel?: boolean; before?: number | string; skip?: number } = {},
  ): Run[] {
    const { topLevel, before = Number.MAX_SAFE_INTEGER, skip = 0 } = filter;
    // Many parts can start in the same millisecond.
    const earlier =
      typeof before === 'number'
        ? 'started_at < ?'
        : '(started_at, rowid) < (SELECT started_at, rowid FROM runs WHERE id = ?)';
    return this.#runs(
      `SELECT * FROM runs WHERE agent_id = ? AND ${earlier} ${topLevel ? 'AND split_id IS NULL' : ''}
       ORDER BY started_at DESC, rowid DESC LIMIT +? OFFSET +?`,
      [agentId, before, clamp(Math.floor(limit), 1, maxList), skip],
    );
  }

  /** By part: its runs, the oldest first. */
  listBySplit(splitIds: readonly string[]): Map<string, Run[]> {
    const sql = `SELECT * FROM runs WHERE split_id IN (SELECT value FROM json_each(?)) ORDER BY started_at, rowid`;
    const runs = new Map<string, Run[]>(splitIds.map((id) => [id, []]));
    for (const run of this.#runs(sql, [toJson(splitIds)])) runs.get(run.splitId ?? '')?.push(run);
    return runs;
  }

  /** The agents that had a turn at some time between the two. */
  agentsAtWork(from: number, to: number): string[] {
    const sql = `SELECT id FROM agents a WHERE EXISTS (SELECT 1 FROM runs
      WHERE agent_id = a.id AND started_at <= ? AND coalesce(ended_at, ?) >= ?)`;
    return this.db.all(sql, [to, to, from]).map(({ id }) => String(id));
  }

  /** The parts of a split work within the time of their turn. */
  msOn(taskIds: readonly string[], since: number, now: number): OnThisPc<number> {
    const sql = `SELECT SUM(MAX(0, COALESCE(ended_at, :now) - started_at)) AS ms FROM runs
      WHERE task_id IN (SELECT value FROM json_each(:taskIds)) AND started_at >= :since AND split_id IS NULL`;
    return { onThisPc: Number(this.db.get(sql, { taskIds: toJson(taskIds), since, now })?.ms ?? 0) };
  }

  unfinished(): Run[] {
    return this.#runs("SELECT * FROM runs WHERE status IN ('queued', 'running')");
  }

  #runs(sql: string, params?: SqlParams): Run[] {
    return this.db.all(sql, params).map(runFromRow);
  }
}

function runFromRow(row: Row): Run {
  const stored = Object.fromEntries(fields.map((field) => [field, orUndefined(row[columns[field]])]));
  return dropUndefined({ ...stored, route: jsonObject(row.route), origin: originFromRow(row) } as Run);
}
