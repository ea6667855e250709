import type { JsonObject } from '../../../../common/json.ts';
import { guarded } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import { ConversationStore } from '../../../storage/chats/conversation-store.ts';
import type { Database, SqlValue } from '../../../storage/database.ts';
import { countBrought } from '../../members/piles.ts';
import { PartMerge } from '../../parts/part-merge.ts';
import {
  type NamingColumn,
  namingColumns,
  type RecordTable,
  type SharedTable,
  sharedTables,
} from '../../shared-tables.ts';
import type { Arrival, HowWritten, NewRecord, RecordKind } from '../sync-kind.ts';
import { announceRecord } from './announce-record.ts';
import { type InsertWhole, TableColumns } from './table-columns.ts';

const ofRecord = 'kind = ? AND key = ?';

export interface Incoming {
  id: string;
  /** As it can be stored here: a name whose record has not come yet waits elsewhere. */
  state: JsonObject;
  existed: boolean;
  arrival: Arrival;
  /** `local` are cells of a new row that each PC gives by itself. */
  store(state: JsonObject, local?: Record<string, SqlValue>): void;
}

/** How the records of one table differ from plain rows. */
export interface TableRules
  extends Pick<
    RecordKind,
    'retracts' | 'staysRemoved' | 'isMadeAnew' | 'outlives' | 'comesBack' | 'settle' | 'isPlain' | 'hasLater'
  > {
  /** What travels of a row; nothing for one that stays on this PC. */
  view?(row: JsonObject, id: string): JsonObject | undefined;
  /** What of that counts as a change, less the quiet columns. */
  compared?(state: JsonObject): JsonObject;
  has?(id: string): boolean;
  write?(incoming: Incoming): HowWritten;
  /** For a table whose rows travel as they stand. */
  writeNew?(records: readonly NewRecord[], insert: InsertWhole): boolean;
  /** Tells of a record from before this PC was in the company in short. False when it has to be told of like any other. */
  history?(state: JsonObject): boolean;
  /** Removes the record upon another PC's word. "never": nobody removes any, so one that is lost here is no news. */
  drop: ((id: string, arrival: Arrival) => unknown) | 'never';
}

/** The kind of one shared table: each row is a record. */
export function tableKind(services: Services, table: RecordTable, rules: TableRules): RecordKind {
  const { db, log } = services;
  const [columns, waiting] = [new TableColumns(db, table), new WaitingNames(db)];
  const parts = PartMerge.of(services, table);
  const { quiet = [] }: SharedTable = sharedTables[table];
  const { view = (row) => row, compared = (state) => state, write = storePlain } = rules;
  const { writeNew } = rules;
  const drop = rules.drop === 'never' ? undefined : rules.drop;
  const isHere = rules.has ?? ((id: string) => columns.has(id));
  /** Of the records that changed along with this one. */
  const tell = (namers: Namer[]) =>
    db.afterCommit(() => {
      for (const { table: named, id } of namers)
        guarded(log, 'synced unit not announced', () => announceRecord(services, named, id), {
          table: named,
          id,
        });
    });

  const read = (id: string) => {
    const row = rules.has?.(id) === false ? undefined : columns.row(id);
    return row && view(waiting.addTo(table, id, row), id);
  };

  return {
    name: table,
    retracts: rules.retracts,
    staysRemoved: rules.staysRemoved,
    isMadeAnew: rules.isMadeAnew,
    outlives: rules.outlives,
    comesBack: rules.comesBack,
    isPlain: rules.isPlain,
    readMany: rules.isPlain && ((ids) => columns.rows(ids)),
    keys: () => columns.ids(),
    has: (id) => !drop || isHere(id),
    read,
    dated: parts && ((id, state, changedAt) => parts.dated(id, state, changedAt)),
    keepTimes: parts && ((id) => parts.times.keep(id)),
    takeTimes:
      parts && ((id, state, arrival) => parts.times.note(id, parts.withNewer(id, read(id), state, arrival).times)),
    hasLater: parts
      ? (id, state, arrival) => {
          const here = read(id);
          return here !== undefined && parts.withOlder(id, here, state, arrival).later.length > 0;
        }
      : rules.hasLater,
    compared: ({ times: _, ...state }) => {
      const counting = { ...compared(state) };
      for (const column of quiet) delete counting[column];
      return counting;
    },
    write: (id, came, arrival, known) => {
      const existed = drop ? known : isHere(id);
      const here = existed ? read(id) : undefined;
      const merged =
        here && arrival.isOlder ? parts?.withOlder(id, here, came, arrival) : parts?.withNewer(id, here, came, arrival);
      const state = waiting.setAside(table, id, merged?.state ?? came);
      const store = (cells: JsonObject, local?: Record<string, SqlValue>) =>
        existed ? columns.update(id, cells) : columns.insert(id, cells, local);
      const written = write({ id, state, existed, arrival, store });
      tell(waiting.arrived(table, id));
      if (merged) parts?.times.note(id, merged.times);
      return written ?? (merged && merged.later.length > 0 ? 'merged' : undefined);
    },
    writeNew:
      writeNew &&
      ((records) => {
        if (columns.hasAny(records.map(({ key }) => key))) return false;
        const news = records.map(({ key, state: came, arrival }) => {
          const { state, times } = parts?.withNewer(key, undefined, came, arrival) ?? { state: came, times: {} };
          return { key, state: waiting.setAside(table, key, state), arrival, times };
        });
        if (!writeNew(news, columns.insertWhole)) return false;
        for (const { key, arrival, times } of news) {
          tell(waiting.arrived(table, key));
          if (Object.values(times).some((at) => at !== arrival.at)) parts?.times.note(key, times);
        }
        return true;
      }),
    drop: (id, arrival) => {
      if (!drop) return;
      tell(waiting.letGo(table, id));
      drop(id, arrival);
      parts?.times.forget(id);
      waiting.settle(table, id);
    },
    forget: (id) => parts?.times.forget(id),
    updated: () => columns.takeKept(),
    emit: (id, arrival, existed, state) => {
      if (existed || !arrival.first || !state || !rules.history?.(state))
        announceRecord(services, table, id, { arrival, existed });
      if (state && !existed && !arrival.first && arrival.personId === undefined)
        countBrought(services, table, state, arrival.at);
    },
    settle: (id) => {
      waiting.settle(table, id);
      if (isHere(id)) rules.settle?.(id);
    },
  };
}

function storePlain({ state, store }: Incoming): undefined {
  store(state);
}

interface Namer {
  table: RecordTable;
  id: string;
}

/**
 * A record may come before the one that it names: a task before its chat. The name waits here until then, and other PCs
 * get it as if it stood in its column.
 */
class WaitingNames {
  constructor(private readonly db: Database) {}

  /** The row with the names that wait. */
  addTo(table: RecordTable, id: string, row: JsonObject): JsonObject {
    const empty = columnsOf(table).filter(({ column }) => row[column] === null);
    if (empty.length === 0) return row;
    const full = { ...row };
    for (const { column, name } of this.#of(table, id)) full[column] ??= name;
    return full;
  }

  /** The state as it can be stored here. */
  setAside(table: RecordTable, id: string, state: JsonObject): JsonObject {
    const columns = columnsOf(table);
    if (columns.length === 0) return state;
    this.db.run(`DELETE FROM sync_waiting WHERE ${ofRecord}`, [table, id]);
    const stored = { ...state };
    for (const { column, names } of columns) {
      const name = state[column];
      if (typeof name !== 'string' || this.#isHere(names, name)) continue;
      this.db.run('INSERT INTO sync_waiting VALUES (?, ?, ?, ?)', [table, id, column, name]);
      stored[column] = null;
    }
    return stored;
  }

  /** The record is here now. Gives those that had named it. */
  arrived(table: RecordTable, id: string): Namer[] {
    if (!namingColumns.some(({ names }) => names === table)) return [];
    const waiting = this.db.all('SELECT kind, key, col FROM sync_waiting WHERE ref = ?', [id]);
    return waiting.flatMap((row) => {
      const at = namingColumns.find(({ column, ...from }) => from.table === row.kind && column === row.col);
      if (at?.names !== table) return [];
      const namer = String(row.key);
      this.db.run(`UPDATE ${at.table} SET ${at.column} = ? WHERE id = ? AND ${at.column} IS NULL`, [id, namer]);
      this.#forget(at, namer);
      return [{ table: at.table, id: namer }];
    });
  }

  /**
   * Before a removal that was made on another PC: whoever names the record goes on naming it. Else parts would go along
   * that were added here meanwhile. Gives those that named it.
   */
  letGo(table: RecordTable, id: string): Namer[] {
    return namingColumns
      .filter(({ names }) => names === table)
      .flatMap(({ table: from, column }) => {
        this.db.run(
          `INSERT INTO sync_waiting SELECT '${from}', id, '${column}', ${column} FROM ${from} WHERE ${column} = ?
           ON CONFLICT DO UPDATE SET ref = excluded.ref`,
          [id],
        );
        const rows = this.db.all(`UPDATE ${from} SET ${column} = NULL WHERE ${column} = ? RETURNING id`, [id]);
        return rows.map((row) => ({ table: from, id: String(row.id) }));
      });
  }

  /** Somebody here may have filled the columns since, or removed the record. */
  settle(table: RecordTable, id: string): void {
    for (const { column } of this.#of(table, id)) {
      const isEmpty = this.db.get(`SELECT 1 FROM ${table} WHERE id = ? AND ${column} IS NULL`, [id]) !== undefined;
      if (!isEmpty) this.#forget({ table, column }, id);
    }
  }

  #of(table: RecordTable, id: string): { column: string; name: string }[] {
    return this.db.all(`SELECT col AS "column", ref AS name FROM sync_waiting WHERE ${ofRecord}`, [table, id]);
  }

  #forget({ table, column }: Pick<NamingColumn, 'table' | 'column'>, id: string): void {
    this.db.run(`DELETE FROM sync_waiting WHERE ${ofRecord} AND col = ?`, [table, id, column]);
  }

  #isHere(table: RecordTable, id: string): boolean {
    if (table === 'conversations') return new ConversationStore(this.db).has(id);
    return this.db.get(`SELECT 1 FROM ${table} WHERE id = ?`, [id]) !== undefined;
  }
}

function columnsOf(table: RecordTable): NamingColumn[] {
  return namingColumns.filter((column) => column.table === table);
}
