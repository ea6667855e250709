import type { EventName, RuntimeEvents } from '../../common/events.ts';
import type { Services } from '../../runtime/services.ts';
import type { Database } from '../../runtime/storage/database.ts';
import { EventBus } from '../../runtime/storage/event-bus.ts';
import { type RecordTable, type SharedTable, sharedTables } from '../../runtime/sync/shared-tables.ts';

const isStoreCode = /node_modules|runtime\/storage\/|(store|repo)\.ts|\/stores?\//;
const isTestCode = /\/tests\/|\.test\.ts|\.test-support\.ts/;

/** By which events pages hear of a record, and where it is told that one is gone. "elsewhere": its own tests see to it. */
const events: Record<RecordTable, { changed: EventName; removed?: EventName } | 'elsewhere'> = {
  files: 'elsewhere',
  spaces: { changed: 'space.upserted' },
  people: { changed: 'person.upserted', removed: 'person.removed' },
  conversations: { changed: 'conversation.upserted', removed: 'conversation.removed' },
  agents: { changed: 'agent.upserted' },
  tasks: { changed: 'task.upserted', removed: 'task.removed' },
  schedules: { changed: 'schedule.upserted', removed: 'schedule.removed' },
  accounts: { changed: 'account.upserted', removed: 'account.removed' },
  messages: { changed: 'message.updated', removed: 'message.removed' },
  chat_notes: { changed: 'notes.updated' },
  knowledge: { changed: 'knowledge.upserted', removed: 'knowledge.removed' },
  // Of a calendar that the person hides, nobody is told.
  calendar_events: 'elsewhere',
};

interface WatchedTable {
  name: string;
  /** What the event names the row by. */
  key?: string;
  /** Columns whose change nobody needs to hear of. */
  quiet: readonly string[];
  changed: EventName;
  /** Without one, a row that goes is nobody's news. */
  removed?: EventName;
}

const watchedTables: WatchedTable[] = [
  ...Object.entries(events).flatMap(([name, told]) => {
    if (told === 'elsewhere') return [];
    const { key, local = [], quiet = [], parts = {} }: SharedTable = sharedTables[name as RecordTable];
    const partTables = Object.entries(parts).map(([part, watched]) => ({
      name: part,
      quiet: [],
      ...watched,
      changed: told.changed,
    }));
    return [{ name, key, quiet: [...local, ...quiet], ...told }, ...partTables];
  }),
  {
    name: 'devices',
    quiet: ['last_seen_at', 'n', 'user_n', 'added_by', 'added_at', 'comm_only'],
    changed: 'device.upserted',
  },
];

/** What the numbers lists repeat of a record. Linked PCs learn of an entry by its event, named by its number. */
const listedFacts = [
  { table: 'agents', list: 'users', facts: ['row.name', 'row.role', 'row.archived_at IS NULL'] },
  { table: 'people', list: 'users', facts: ['row.name', 'row.title', "row.status = 'revoked'"] },
  { table: 'devices', list: 'devices', facts: ['row.name', 'row.comm_only', 'row.revoked_at'] },
];

/**
 * Pages learn of a change through its event, so a row written without one stays as it was for them. From now on this
 * notes each shared row that changes, and strikes it out when its event comes. The function it gives returns the first
 * one left, as an error with the stack of the write. What a test writes by itself does not count.
 */
export function watchForSilentWrites({ db, bus }: Pick<Services, 'db' | 'bus'>): () => Error | undefined {
  const writes: { stack?: string }[] = [];
  const noteWrite = () => {
    const write = {};
    Error.captureStackTrace(write, noteWrite);
    return writes.push(write) - 1;
  };
  db.raw.function('note_write', { directOnly: false }, noteWrite);
  const triggers = [...watchedTables.flatMap((table) => rowTriggers(db, table)), ...listedFacts.map(entryTrigger)];
  // Kept in the database, so that an undone transaction takes its notes along.
  db.exec(`CREATE TEMP TABLE silent_writes (source TEXT, event TEXT, id TEXT, write INTEGER);
    CREATE INDEX temp.silent_writes_event ON silent_writes (event, id);
    ${triggers.join('\n')}`);

  // A long chat is announced as gone before its row is.
  const goneChats = new Set<unknown>();
  bus.on('conversation.removed', ({ id }) => goneChats.add(id));
  bus.emit = (event, data) => {
    if (db.isOpen) strikeOut(db, event, data);
    EventBus.prototype.emit.call(bus, event, data);
  };

  return () => {
    for (const { source, event, id, write } of db.all('SELECT * FROM silent_writes ORDER BY write')) {
      const callers = callersOf(writes[Number(write)]?.stack);
      const told = source === 'conversations' && goneChats.has(id);
      if (told || !callers[0] || isTestCode.test(callers[0])) continue;
      const error = new Error(`Nobody hears of this write to "${source}", id ${id}: no ${event} followed it.`);
      error.stack = [`Error: ${error.message}`, ...callers].join('\n');
      return error;
    }
    return undefined;
  };
}

function rowTriggers(db: Database, { name, key = 'id', quiet, changed, removed }: WatchedTable): string[] {
  const columns = db
    .all<{ name: string }>(`SELECT name FROM pragma_table_info('${name}')`)
    .map((column) => column.name);
  const facts = columns.filter((column) => column !== key && !quiet.includes(column)).map((column) => `row.${column}`);
  const note = (event: string, id: string) =>
    `INSERT INTO silent_writes VALUES ('${name}', '${event}', ${id}, note_write());`;
  const forget = `DELETE FROM silent_writes WHERE event = '${changed}' AND id = OLD.${key};`;
  return [
    trigger(`${name}_added`, `INSERT ON ${name}`, note(changed, `NEW.${key}`)),
    trigger(`${name}_changed`, `UPDATE ON ${name} WHEN ${differ(facts)}`, note(changed, `NEW.${key}`)),
    trigger(`${name}_removed`, `DELETE ON ${name}`, forget + (removed ? note(removed, `OLD.${key}`) : '')),
  ];
}

function entryTrigger({ table, list, facts }: (typeof listedFacts)[number]): string {
  const n = list === 'users' ? 'SELECT n FROM users WHERE ref = NEW.id' : 'SELECT NEW.n AS n WHERE NEW.n IS NOT NULL';
  const note = `INSERT INTO silent_writes SELECT '${table}', 'numbers.changed', '${list} ' || n, note_write() FROM (${n});`;
  return trigger(`${table}_entry`, `UPDATE ON ${table} WHEN ${differ(facts)}`, note);
}

function trigger(name: string, when: string, steps: string): string {
  return `CREATE TEMP TRIGGER silent_${name} AFTER ${when} BEGIN ${steps} END;`;
}

function differ(facts: string[]): string {
  return facts.map((fact) => `(${fact.replace('row.', 'OLD.')}) IS NOT (${fact.replace('row.', 'NEW.')})`).join(' OR ');
}

function strikeOut<Name extends EventName>(db: Database, event: Name, data: RuntimeEvents[Name]): void {
  // New ids reach every row that names one; linked PCs make the same change by themselves.
  if (event === 'ids.moved') db.run('DELETE FROM silent_writes');
  const { id, ids = [id], conversationId, list, n }: Record<string, unknown> = { ...data };
  const told = event === 'message.created' ? 'message.updated' : event;
  const keys = event === 'notes.updated' ? [conversationId] : event === 'numbers.changed' ? [`${list} ${n}`] : ids;
  // With a note its older versions are looked at again.
  const sql = `DELETE FROM silent_writes WHERE event = :told AND (id = :key
    OR (:told = 'knowledge.upserted' AND id IN (SELECT id FROM knowledge WHERE supersedes = :key)))`;
  for (const key of Array.isArray(keys) ? keys : []) db.run(sql, { told, key: String(key) });
}

/** Without the database and the stores, which a test calls directly to set something up. */
function callersOf(stack = ''): string[] {
  const frames = stack.split('\n').filter((line) => line.startsWith('    at '));
  const writer = frames.findIndex((frame) => isTestCode.test(frame) || !isStoreCode.test(frame));
  return writer < 0 ? [] : frames.slice(writer);
}
