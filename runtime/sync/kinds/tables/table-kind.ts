import type { JsonObject } from '../../../../common/json.ts';
import { guarded } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import type { SqlValue } from '../../../storage/database.ts';
import { PartMerge } from '../../parts/part-merge.ts';
import { type RecordTable, type SharedTable, sharedTables } from '../../shared-tables.ts';
import type { Arrival, NewRecord, RecordKind, Written } from '../sync-kind.ts';
import { announceRecord } from './announce-record.ts';
import { type InsertWhole, TableColumns } from './table-columns.ts';
import { type Namer, WaitingNames } from './waiting-names.ts';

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
  write?(incoming: Incoming): Written;
  /** For a table whose rows travel as they stand. */
  writeNew?(records: readonly NewRecord[], insert: InsertWhole): boolean;
  /** Tells of a record from before this PC was in the company in short. False when it has to be told of like any other. */
  history?(state: JsonObject): boolean;
  /** Without it, rows are never removed: one that is lost here is nobody's news. */
  drop?(id: string): unknown;
}

/** The kind of one shared table: each row is a record. */
export function tableKind(services: Services, table: RecordTable, rules: TableRules): RecordKind {
  const { db, log } = services;
  const [columns, waiting] = [new TableColumns(db, table), new WaitingNames(db)];
  const parts = PartMerge.of(services, table);
  const { quiet = [] }: SharedTable = sharedTables[table];
  const { view = (row) => row, compared = (state) => state, write = storePlain } = rules;
  const { writeNew } = rules;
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
    has: (id) => !rules.drop || isHere(id),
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
      const existed = rules.drop ? known : isHere(id);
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
    drop: (id) => {
      if (!rules.drop) return;
      tell(waiting.letGo(table, id));
      rules.drop(id);
      parts?.times.forget(id);
      waiting.settle(table, id);
    },
    forget: (id) => parts?.times.forget(id),
    updated: () => columns.takeKept(),
    emit: (id, arrival, existed, state) => {
      if (existed || !arrival.first || !state || !rules.history?.(state))
        announceRecord(services, table, id, { arrival, existed });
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
