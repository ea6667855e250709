import Sqlite from 'better-sqlite3';
import type { Row } from '../../common/columns.ts';
import { asNumber, tryParseJson } from '../../common/json.ts';
import { noteHeldFiles } from '../../machine/files/held-files.ts';
import { isDamage } from './data-file/damage.ts';
import { logToDisk } from './data-file/log-to-disk.ts';

export type SqlValue = string | number | bigint | Uint8Array | null;
/** A list binds `?` in order, an object binds named parameters. */
export type SqlParams = readonly SqlValue[] | Record<string, SqlValue>;

const pragmas = [
  'journal_mode = WAL',
  'synchronous = NORMAL',
  'foreign_keys = ON',
  'temp_store = MEMORY',
  'cache_size = -16000',
  'wal_autocheckpoint = 1000',
  // Deleted chats and forgotten knowledge leave no bytes behind in the file.
  'secure_delete = ON',
];

const maxCachedStatements = 400;

/** One synchronous SQLite connection. SQLite's errors reach the caller unchanged. */
export class Database {
  /** Only for registering SQL functions. */
  readonly raw: Sqlite.Database;
  readonly #statements = new Map<string, Sqlite.Statement>();
  /** Grows with every write. While it stays the same, what was read before still holds. */
  writes = 0;
  /** Whoever writes to the same file in another thread is told here to stop. */
  beforeWrite?: () => void;
  /** Has whoever else holds the file open let go of it. */
  onClose?: () => void;
  /** Hears of each failure that says that the file is damaged. */
  onDamage?: (error: unknown) => void;
  /** The `writes` that no power cut can take back. */
  #onDisk = -1;
  #lastWait: Promise<unknown> = Promise.resolve();
  #depth = 0;
  #beforeCommit: (() => void)[] = [];
  #afterCommit: (() => void)[] = [];

  /** `damaged` reads what is left of a file, also when its last pages are missing. */
  constructor(path: string, { readonly = false, damaged = false } = {}) {
    this.raw = new Sqlite(path, { readonly: readonly || damaged, timeout: 5000 });
    try {
      // SQLite refuses a file that was cut short as a whole, unless it is told that its tables are about to be mended.
      if (damaged) this.raw.unsafeMode().pragma('writable_schema = ON');
      if (!this.raw.readonly) {
        // Only a file without any page can take it: deleted rows then give their space back (`giveBackSpace`).
        if (this.raw.pragma('page_count', { simple: true }) === 0) this.raw.pragma('auto_vacuum = INCREMENTAL');
        for (const pragma of pragmas) this.raw.pragma(pragma);
      }
    } catch (error) {
      this.raw.close();
      throw error;
    }
    this.raw.function('in_spans', { deterministic: true }, inSpans());
    if (!this.raw.memory) noteHeldFiles(this.raw, [path, `${path}-wal`, `${path}-shm`]);
  }

  get isOpen(): boolean {
    return this.raw.open;
  }

  get inTransaction(): boolean {
    return this.#depth > 0;
  }

  /** Compiled once. Write `LIMIT +?`: for a bare `LIMIT ?` SQLite compiles the statement anew at every call. */
  statement(sql: string): Sqlite.Statement {
    this.#refuseAfterRollback();
    const cached = this.#statements.get(sql);
    const statement = cached ?? this.raw.prepare(sql);
    if (!statement.readonly) this.#noteWrite();
    if (cached) return cached;
    if (this.#statements.size > maxCachedStatements) this.#statements.clear();
    this.#statements.set(sql, statement);
    return statement;
  }

  get<T = Row>(sql: string, params: SqlParams = []): T | undefined {
    try {
      return this.statement(sql).get(params) as T | undefined;
    } catch (error) {
      throw this.#noted(error);
    }
  }

  all<T = Row>(sql: string, params: SqlParams = []): T[] {
    try {
      return this.statement(sql).all(params) as T[];
    } catch (error) {
      throw this.#noted(error);
    }
  }

  run(sql: string, params: SqlParams = []): { changes: number; lastInsertRowid: number | bigint } {
    try {
      return this.statement(sql).run(params);
    } catch (error) {
      throw this.#noted(error);
    }
  }

  exec(sql: string): void {
    this.#refuseAfterRollback();
    this.#noteWrite();
    this.raw.exec(sql);
  }

  /** Runs synchronous work atomically. A nested call that fails undoes only its own work. */
  tx<T>(work: () => T): T {
    const savepoint = this.#depth > 0 ? `sp${this.#depth}` : undefined;
    const [early, late] = [this.#beforeCommit.length, this.#afterCommit.length];
    this.run(savepoint ? `SAVEPOINT ${savepoint}` : 'BEGIN IMMEDIATE');
    this.#depth++;
    let result: T;
    try {
      result = work();
      if (result instanceof Promise)
        throw new Error('A transaction cannot wait: its later writes would fall outside it.');
      if (!savepoint) for (const step of this.#beforeCommit) step();
      this.run(savepoint ? `RELEASE ${savepoint}` : 'COMMIT');
    } catch (error) {
      this.#beforeCommit.length = early;
      this.#afterCommit.length = late;
      this.#rollBack(savepoint);
      throw error;
    } finally {
      this.#depth--;
      if (!savepoint) this.#beforeCommit = [];
    }
    if (!savepoint) runAll(this.#afterCommit.splice(0));
    return result;
  }

  /**
   * Runs a step as the last of the enclosing transaction (never, when that is undone); outside of one, now. For full-text
   * rows: each nested transaction after one has the index write what it has gathered.
   */
  beforeCommit(step: () => void): void {
    if (this.#depth === 0) step();
    else this.#beforeCommit.push(step);
  }

  /** Runs a step once the enclosing transaction is committed (never, when it is undone); outside of one, now. */
  afterCommit(step: () => void): void {
    if (this.#depth === 0) step();
    else this.#afterCommit.push(step);
  }

  /**
   * Most commits wait for nothing, so a power cut may take the latest back. This one waits, and takes all before it along: for
   * what has begun outside, what only the vault holds now, and what was stopped or closed.
   */
  toDisk(): void {
    if (this.#depth > 0) {
      this.afterCommit(() => this.toDisk());
      return;
    }
    if (this.#onDisk === this.writes) return;
    this.raw.pragma('synchronous = FULL');
    try {
      const sql = `INSERT INTO kv (ns, key, value, updated_at) VALUES ('sync', 'on-disk', '1', 1)
        ON CONFLICT DO UPDATE SET updated_at = updated_at + 1`;
      this.run(sql);
    } finally {
      this.raw.pragma('synchronous = NORMAL');
    }
    this.#onDisk = this.writes;
  }

  /** As `toDisk`, for whoever can wait: a busy disk takes seconds, in which all others go on. */
  onDisk(): Promise<void> {
    const written = this.#logOnDisk();
    // Two letters that an agent sends side by side go out in its order, whichever of the two waits ends first.
    const turn = this.#lastWait.then(() => written);
    this.#lastWait = Promise.allSettled([written, turn]);
    return turn;
  }

  async #logOnDisk(): Promise<void> {
    const { writes } = this;
    if (this.#onDisk >= writes || this.raw.memory) return;
    if (await logToDisk(this.raw.name)) this.#onDisk = Math.max(this.#onDisk, writes);
    else this.toDisk();
  }

  close(): void {
    this.beforeWrite?.();
    this.onClose?.();
    try {
      this.raw.pragma('optimize');
    } catch {
      // Only a hint for the query planner.
    }
    this.#statements.clear();
    this.raw.close();
  }

  #noted(error: unknown): unknown {
    if (this.onDamage && isDamage(error)) this.onDamage(error);
    return error;
  }

  #noteWrite(): void {
    this.beforeWrite?.();
    this.writes++;
  }

  /** On a full disk SQLite may undo the whole transaction. Work that caught that error would now commit piecemeal. */
  #refuseAfterRollback(): void {
    if (this.#depth > 0 && !this.raw.inTransaction)
      throw new Error('The transaction was undone by an earlier failure.');
  }

  #rollBack(savepoint: string | undefined): void {
    try {
      this.exec(savepoint ? `ROLLBACK TO ${savepoint}; RELEASE ${savepoint}` : 'ROLLBACK');
    } catch {
      // SQLite has rolled back by itself (a full disk, say); the caller needs the first error.
    }
  }
}

/** What was written stands, so each of them must hear of it, whatever another one does. */
function runAll(steps: readonly (() => void)[]): void {
  const failures: unknown[] = [];
  for (const step of steps) {
    try {
      step();
    } catch (error) {
      failures.push(error);
    }
  }
  if (failures.length > 0) throw failures[0];
}

type Span = readonly [first: number, last: number];

/** `in_spans(value, '[[first, last], …]')` in SQL, of spans in order. SQLite's own functions would read the list anew for each row. */
function inSpans(): (value: unknown, list: unknown) => 0 | 1 {
  let known: unknown;
  let spans: readonly Span[] = [];
  return (value, list) => {
    if (list !== known) [known, spans] = [list, readSpans(list)];
    const at = Number(value);
    let [from, to] = [0, spans.length];
    while (from < to) {
      const middle = (from + to) >> 1;
      if ((spans[middle]?.[1] ?? 0) < at) from = middle + 1;
      else to = middle;
    }
    return (spans[from]?.[0] ?? Infinity) <= at ? 1 : 0;
  };
}

function readSpans(list: unknown): Span[] {
  const spans = typeof list === 'string' ? tryParseJson(list) : undefined;
  if (!Array.isArray(spans)) return [];
  return spans.map((span: unknown): Span => {
    const [first, last] = Array.isArray(span) ? span : [];
    return [asNumber(first) ?? Infinity, asNumber(last) ?? 0];
  });
}
