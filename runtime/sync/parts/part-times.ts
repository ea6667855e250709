import { parseJsonOr, toJson } from '../../../common/columns.ts';
import { asNumber, asObject, type JsonObject } from '../../../common/json.ts';
import type { Services } from '../../services.ts';
import type { Database } from '../../storage/database.ts';
import { KvStore } from '../../storage/kv-store.ts';
import { isRecordTable, type RecordTable } from '../shared-tables.ts';
import { RowParts } from './row-parts.ts';

/** By part, when it was last changed. */
export type Times = Record<string, number>;

/** By "<table>/<id>". A record that is not there was changed as a whole, when its version says. */
export const partTimes = 'sync.part-times';
/** The time of all parts that have none of their own. 0: from before the PCs knew each other. */
export const others = '';
/** An edit of what another PC's clock has dated later still has to beat it. */
export const editStep = 10;

const undated = new WeakSet<Database>();
/** When what is written now was changed on another PC. */
const changedAt = new WeakMap<Database, Times>();

/**
 * From now on each change of a part is dated within the write itself: when the record is stamped, or a PC links up, may be
 * days later. Made with the triggers that mark changes.
 */
export function datingTriggers(db: Database, now: () => number, tables: readonly string[]): string[] {
  db.raw.function('sync_dates', { directOnly: false }, () => (undated.has(db) ? 0 : 1));
  db.raw.function('sync_dated', { directOnly: false }, (table, times, recordAt, changed) => {
    const had = parseJsonOr<Times>(times, { [others]: Number(recordAt ?? 0) });
    const dated = { ...had };
    const elsewhere = changedAt.get(db);
    const cells = JSON.parse(String(changed)) as [column: string, before: unknown, after: unknown][];
    for (const name of RowParts.of(table as RecordTable)?.changedBy(cells) ?? []) {
      const at = elsewhere ? timeOf(elsewhere, name) : now();
      dated[name] = Math.max(1, Math.floor(at), (had[name] ?? had[others] ?? 0) + editStep);
    }
    return toJson(dated);
  });
  return tables.flatMap((table) => {
    const columns = isRecordTable(table) && RowParts.of(table)?.columns;
    if (!columns) return [];
    const isOther = (name: string) => `OLD."${name}" IS NOT NEW."${name}"`;
    // Each edit pays for this: only what is otherwise now leaves the database. As text: what a JSON function has written
    // would go in as an object.
    const cells = columns.map(
      (name) => `iif(${isOther(name)}, ',' || json_array('${name}', OLD."${name}" || '', NEW."${name}" || ''), '')`,
    );
    const changed = `'[' || substr(${cells.join(' || ')}, 2) || ']'`;
    const had = `(SELECT value FROM kv WHERE ns = '${partTimes}' AND key = '${table}/' || NEW.id)`;
    const at = `(SELECT at FROM sync_units WHERE kind = '${table}' AND key = NEW.id)`;
    return `CREATE TEMP TRIGGER sync_${table}_dated AFTER UPDATE OF ${columns.map((name) => `"${name}"`)} ON main."${table}"
      WHEN sync_dates() AND (${columns.map(isOther).join(' OR ')}) AND EXISTS (SELECT 1 FROM sync_units) BEGIN
      INSERT INTO kv (ns, key, value, updated_at)
      VALUES ('${partTimes}', '${table}/' || NEW.id, sync_dated('${table}', ${had}, ${at}, ${changed}), sync_now())
      ON CONFLICT DO UPDATE SET value = excluded.value; END;`;
  });
}

/** For what another PC has changed, and what follows from it: nobody has edited that here. */
export function withoutDating<Result>(db: Database, work: () => Result): Result {
  if (undated.has(db)) return work();
  undated.add(db);
  try {
    return work();
  } finally {
    undated.delete(db);
  }
}

/** For changes that are made here once more as they were made on a member's PC: each part keeps the time that it has there. */
export function datedAt<Result>(db: Database, times: Times, work: () => Result): Result {
  changedAt.set(db, times);
  try {
    return work();
  } finally {
    changedAt.delete(db);
  }
}

/** When each part of a table's records was last changed, wherever that was. */
export class PartTimes {
  readonly #kv: KvStore;

  constructor(
    private readonly services: Pick<Services, 'db' | 'numbers' | 'clock'>,
    private readonly table: RecordTable,
  ) {
    this.#kv = new KvStore(services.db);
  }

  /** `changedAt`: when the whole was, by its version. */
  of(id: string, changedAt: number): Times {
    const times = this.#kv.get<Times>(partTimes, this.#key(id)) ?? { [others]: changedAt };
    for (const name in times) times[name] ||= this.#fromBefore();
    return times;
  }

  /** Before the record gets another version, whose time says nothing of the parts that have not changed. */
  keep(id: string): void {
    const sql = `INSERT INTO kv (ns, key, value, updated_at)
      SELECT ?, ?, json_object('${others}', at), at FROM sync_units WHERE kind = ? AND key = ? ON CONFLICT DO NOTHING`;
    this.services.db.run(sql, [partTimes, this.#key(id), this.table, id]);
  }

  note(id: string, times: Times): void {
    const rest = Math.max(0, times[others] ?? 0);
    const own = Object.entries(times).flatMap(([name, at]) =>
      name === others || at === rest ? [] : [[name, Math.max(0, at)]],
    );
    this.#kv.set(partTimes, this.#key(id), { [others]: rest, ...Object.fromEntries(own) }, rest);
  }

  forget(id: string): void {
    this.#kv.delete(partTimes, this.#key(id));
  }

  /** The longer a device is in the company, the later: what it had before the PCs met stands against a newcomer's. */
  #fromBefore(): number {
    const { numbers, clock } = this.services;
    return -(numbers.device(numbers.self()?.device ?? 0)?.addedAt ?? clock.now());
  }

  #key(id: string): string {
    return `${this.table}/${id}`;
  }
}

export function timeOf(times: Times, name: string): number {
  return times[name] ?? times[others] ?? 0;
}

/** Nothing when an older version of the app sent the record, which knows fewer parts. */
export function readPartTimes(given: unknown): Times | undefined {
  const times = Object.entries(asObject(given) as JsonObject).flatMap(([name, at]): [string, number][] => {
    const time = asNumber(at);
    return time === undefined ? [] : [[name, time]];
  });
  return times.length > 0 ? Object.fromEntries(times) : undefined;
}
