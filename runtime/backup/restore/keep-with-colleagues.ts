import { copyFileSync, existsSync, mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { parseJsonOr } from '../../../common/columns.ts';
import { humanId } from '../../../common/ids.ts';
import { storedFilePath } from '../../../machine/files/stored-file-path.ts';
import { blockStateNamespace } from '../../org/chats/stores/chat-dependents.ts';
import type { Database } from '../../storage/database.ts';
import { KvStore } from '../../storage/kv-store.ts';
import { givenToDevice, keptByDevice } from '../../storage/sync-units/kept-by-device.ts';
import { anyClosed } from '../../storage/task-statuses.ts';
import { type Awaited, awaitedPlace } from '../../sync/members/awaited-records.ts';
import { keepsCompany } from '../../sync/members/seat.ts';
import { partTimes } from '../../sync/parts/part-times.ts';

/** Of the data file that a restore replaces, everybody but the owner. */
const colleagues = `(SELECT id FROM previous.people WHERE id <> '${humanId}')`;

/** Who no longer goes on with a task, or had done it before they heard that it had changed hands. */
const saysOfWork = "meta ->> '$.status.details.from'";

/** Ids move when PCs are merged, and the time at which something began does not. */
const since = (kind: string) => `SELECT '${kind}' AS kind, id AS key FROM previous.${kind}
  WHERE id NOT IN (SELECT id FROM main.${kind}) AND created_at NOT IN (SELECT created_at FROM main.${kind})`;
const isSince = (kind: string, id = 'id') => `${id} IN (SELECT key FROM begun WHERE kind = '${kind}')`;

/**
 * What a restore of the whole company does with all that was `begun` since the backup, for colleagues' PCs have it too. A chat
 * in which a colleague has written since `stays` as it is now, and so does a task that they made or did, with all that belongs
 * to either. The rest is gone for everybody, unless another PC of the company brings it back.
 */
const listBegunSince = `
  CREATE TEMP TABLE begun AS ${['conversations', 'tasks', 'agents'].map(since).join(' UNION ALL ')};
  INSERT INTO begun SELECT 'messages', id FROM previous.messages WHERE id NOT IN (SELECT id FROM main.messages)
    AND (conversation_id IN (SELECT id FROM main.conversations) OR ${isSince('conversations', 'conversation_id')});
  CREATE TEMP TABLE their_tasks AS SELECT id, conversation_id FROM previous.tasks
    WHERE ${isSince('tasks')} AND (created_by IN ${colleagues} OR (assignee_id IN ${colleagues} AND status IN ${anyClosed}));
  CREATE TEMP TABLE their_chats AS
    SELECT id FROM previous.conversations WHERE ${isSince('conversations')} AND created_by IN ${colleagues}
    UNION SELECT conversation_id FROM previous.messages WHERE ${isSince('messages')}
      AND (author_id IN ${colleagues} OR ${saysOfWork} IN ${colleagues})
    UNION SELECT conversation_id FROM their_tasks WHERE conversation_id IS NOT NULL;
  CREATE TEMP TABLE stays AS
    WITH RECURSIVE live (id, parent_id) AS (
      SELECT id, parent_id FROM previous.tasks WHERE ${isSince('tasks')}
        AND (id IN (SELECT id FROM their_tasks UNION SELECT id FROM their_chats) OR conversation_id IN their_chats)
      UNION SELECT t.id, t.parent_id FROM live JOIN previous.tasks t ON t.id = live.parent_id OR t.parent_id = live.id
        WHERE ${isSince('tasks', 't.id')})
    SELECT 'tasks' AS kind, id AS key FROM live
    UNION ALL SELECT 'conversations', id FROM their_chats WHERE ${isSince('conversations')}
    UNION ALL SELECT 'messages', id FROM previous.messages
      WHERE ${isSince('messages')} AND conversation_id IN their_chats;`;

const dropLists = ['begun', 'their_tasks', 'their_chats', 'stays'].map((name) => `DROP TABLE temp.${name};`).join('');

/**
 * For a data file from a backup, in the folder `copy`, that takes the place of the one at `previous`: what colleagues have had
 * a part in since goes on, and their PCs hear of what is gone. Who is in the company or a chat, and who does a task, is as now.
 */
export function keepWithColleagues(db: Database, copy: string, previous: string, now: number): void {
  db.run('ATTACH DATABASE ? AS previous', [previous]);
  try {
    if (!db.get(`SELECT 1 WHERE EXISTS ${colleagues}`)) return;
    db.tx(() => {
      db.exec(`PRAGMA defer_foreign_keys = ON; ${listBegunSince}`);
      bringPeople(db);
      bringWork(db);
      bringLines(db);
      bringFiles(db, copy, dirname(previous));
      endElsewhere(db, now);
      db.exec(dropLists);
    });
  } finally {
    db.run('DETACH DATABASE previous');
  }
}

/** Rows as they are now. The backup may be from another version of the app. */
function bring(db: Database, table: string, where: string, cells: Record<string, string> = {}): void {
  const columns = db
    .all(
      `SELECT name FROM pragma_table_info(:table, 'main')
       WHERE name IN (SELECT name FROM pragma_table_info(:table, 'previous'))`,
      { table },
    )
    .map(({ name }) => String(name));
  db.run(`INSERT OR REPLACE INTO main.${table} (${columns.map((name) => `"${name}"`)})
    SELECT ${columns.map((name) => cells[name] ?? `"${name}"`)} FROM previous.${table} WHERE ${where}`);
}

const stays = (kind: string, id = 'id') => `${id} IN (SELECT key FROM stays WHERE kind = '${kind}')`;
const isHere = (table: string, id = 'id') => `${id} IN (SELECT id FROM main.${table})`;

function bringPeople(db: Database): void {
  for (const table of ['people', 'users']) bring(db, table, 'true');
  bring(db, 'devices', "kind = 'pc' AND self = 0");
  for (const table of ['sync_units', 'sync_marks']) bring(db, table, "kind IN ('people', 'users', 'devices')");
  bringTimes(db, "SELECT 'people/' || id FROM main.people");
  // What their PCs have been given is no matter of the backup.
  const given = `ns IN (${givenToDevice.map((name) => `'${name}'`)})`;
  db.run(`DELETE FROM main.kv WHERE ${given}`);
  bring(db, 'kv', given);
}

/** Of these records, when each part was changed. Or another PC's older change would count as later. */
function bringTimes(db: Database, keys: string): void {
  bring(db, 'kv', `ns = '${partTimes}' AND key IN (${keys})`);
}

function bringWork(db: Database): void {
  bring(db, 'conversations', stays('conversations'));
  bring(db, 'chat_notes', stays('conversations', 'conversation_id'));
  bring(db, 'tasks', stays('tasks'));
  const holder = ['assignee_kind', 'assignee_id', 'assigned_by', 'ledger'];
  // A chat that an earlier restore brought back began anew then, or it would stay removed with colleagues.
  db.exec(`
    INSERT OR REPLACE INTO main.sync_marks SELECT 'conversations', id, kept.created_at
      FROM previous.conversations AS kept JOIN main.conversations AS chat USING (id)
      WHERE kept.created_at > chat.created_at;
    UPDATE main.conversations SET created_at = kept.created_at FROM previous.conversations AS kept
      WHERE kept.id = conversations.id AND kept.created_at > conversations.created_at;
    UPDATE main.tasks SET conversation_id = NULL WHERE NOT ${isHere('conversations', 'conversation_id')};
    UPDATE main.tasks SET parent_id = NULL WHERE NOT ${isHere('tasks', 'parent_id')};
    UPDATE main.tasks SET (${holder}) = (${holder.map((name) => `kept.${name}`)}) FROM previous.tasks AS kept
      WHERE kept.id = tasks.id AND kept.created_at = tasks.created_at AND kept.assignee_id IS NOT tasks.assignee_id
        AND (kept.assignee_kind <> 'agent' OR ${isHere('agents', 'kept.assignee_id')});
    UPDATE main.tasks SET ledger = json_set(tasks.ledger, '$.had', json(kept.ledger -> '$.had')) FROM previous.tasks AS kept
      WHERE kept.id = tasks.id AND kept.created_at = tasks.created_at AND kept.ledger -> '$.had' IS NOT NULL;
    INSERT OR REPLACE INTO main.tasks_fts (rowid, task_id, text)
      SELECT task.rowid, words.task_id, words.text FROM stays JOIN previous.tasks AS kept ON kept.id = stays.key
        JOIN previous.tasks_fts AS words ON words.rowid = kept.rowid JOIN main.tasks AS task ON task.id = kept.id
        WHERE stays.kind = 'tasks';`);
  bringTimes(db, "SELECT kind || '/' || key FROM stays");
  bringTimes(
    db,
    `SELECT 'tasks/' || task.id FROM main.tasks AS task JOIN previous.tasks AS kept USING (id)
       WHERE task.status = kept.status AND task.assignee_id IS kept.assignee_id`,
  );
  const areIn = `kind = 'human' AND ${isHere('conversations', 'conversation_id')}`;
  const inNew = `${stays('conversations', 'conversation_id')} AND ${isHere('agents', 'member_id')}`;
  bring(db, 'members', `(${areIn}) OR (${inNew})`);
}

/** With how far everybody has read, or agents would do once more what they did since. */
function bringLines(db: Database): void {
  const said = ['body', 'state', 'meta', 'edited_at'];
  // After an earlier restore, both may have given the same places in a chat.
  db.exec(`
    CREATE TEMP TABLE moved AS SELECT conversation_id AS chat, max(0, last_seq - min(seq) + 1) AS by
      FROM previous.messages AS line JOIN main.conversations AS c ON c.id = line.conversation_id
      WHERE ${stays('messages', 'line.id')} AND NOT ${stays('conversations', 'c.id')} GROUP BY conversation_id;
    CREATE TEMP TABLE changed AS SELECT kept.id FROM previous.messages AS kept JOIN main.messages AS line USING (id)
      WHERE ${said.map((name) => `kept.${name} IS NOT line.${name}`).join(' OR ')};
    UPDATE main.messages SET (${said}) = (${said.map((name) => `kept.${name}`)}) FROM previous.messages AS kept
      WHERE kept.id = messages.id AND kept.id IN changed;`);
  const seq = 'seq + coalesce((SELECT by FROM moved WHERE chat = conversation_id), 0)';
  bring(db, 'messages', stays('messages'), { seq });
  db.exec(`
    UPDATE main.conversations SET last_seq = max(last_seq, line.seq), last_message_at = max(coalesce(last_message_at, 0), line.at)
      FROM (SELECT conversation_id AS chat, max(seq) AS seq, max(created_at) AS at FROM main.messages
        WHERE ${stays('messages')} GROUP BY conversation_id) AS line WHERE line.chat = conversations.id;
    UPDATE main.members SET read_seq = min(c.last_seq, max(members.read_seq,
        kept.read_seq + coalesce((SELECT by FROM moved WHERE chat = c.id), 0)))
      FROM previous.members AS kept JOIN main.conversations AS c ON c.id = kept.conversation_id
      WHERE kept.conversation_id = members.conversation_id AND kept.member_id = members.member_id;
    INSERT OR REPLACE INTO main.messages_fts (rowid, message_id, conversation_id, text)
      SELECT line.rowid, words.message_id, words.conversation_id, words.text FROM previous.messages AS kept
        JOIN previous.messages_fts AS words ON words.rowid = kept.rowid JOIN main.messages AS line ON line.id = kept.id
        WHERE ${stays('messages', 'kept.id')} OR kept.id IN changed;
    DROP TABLE moved; DROP TABLE changed;`);
  const ofLine = isHere('messages', "substr(key, 1, instr(key, ':') - 1)");
  bring(db, 'kv', `ns = '${blockStateNamespace}' AND ${ofLine}`);
  const isLive = `(kind = 'blocks' AND ${ofLine}) OR (kind = 'messages' AND ${isHere('messages', 'key')})`;
  bring(db, 'sync_units', `gone = 0 AND (${isLive} OR (kind, key) IN (SELECT kind, key FROM stays))`);
  // What was changed without a link has yet to be told.
  bring(db, 'sync_marks', isLive);
}

function bringFiles(db: Database, copy: string, data: string): void {
  const attached = (table: string, column: string) => `SELECT file.value ->> '$.fileId' FROM previous.${table} AS kept,
    json_each(kept.${column}) AS file WHERE ${stays(table, 'kept.id')}`;
  db.run(`CREATE TEMP TABLE came AS SELECT id FROM previous.files WHERE NOT ${isHere('files')}
    AND id IN (${attached('messages', 'attachments')} UNION ${attached('tasks', 'files')})`);
  bring(db, 'files', 'id IN came');
  bring(db, 'media', 'file_id IN came');
  for (const { id } of db.all('SELECT id FROM came')) {
    const pathIn = (folder: string) => storedFilePath(join(folder, 'blobs'), String(id));
    if (!existsSync(pathIn(data)) || existsSync(pathIn(copy))) continue;
    mkdirSync(dirname(pathIn(copy)), { recursive: true });
    copyFileSync(pathIn(data), pathIn(copy));
  }
  db.run('DROP TABLE came');
}

/** As if the owner had removed the rest right after the restore. Agents are never removed, so those work no more. */
function endElsewhere(db: Database, now: number): void {
  const others = db
    .all<{ id: string; n: number }>(
      "SELECT id, n FROM main.devices WHERE kind = 'pc' AND self = 0 AND revoked_at IS NULL AND n IS NOT NULL",
    )
    .filter(({ n }) => keepsCompany(db, n));
  // An id is a stamp too: a PC that has the record in an older version brings that back.
  const hasAnother = `EXISTS (SELECT 1 FROM previous.sync_seen AS seen WHERE device IN (${others.map(({ n }) => n)})
    AND ((seen.src = unit.src AND seen.c >= unit.c)
      OR (unit.key GLOB seen.src || '.*' AND CAST(substr(unit.key, length(seen.src) + 2) AS INTEGER) <= seen.c)))`;
  const given = `SELECT substr(key, instr(key, '/') + 1) FROM previous.kv
    WHERE ns = '${keptByDevice.given}' AND value ->> '$.gone' IS NULL`;
  const isGiven = `CASE kind WHEN 'messages'
    THEN 'conversations/' || (SELECT conversation_id FROM previous.messages WHERE id = key) ELSE kind || '/' || key END
    IN (${given})`;
  db.exec(`CREATE TEMP TABLE away AS SELECT unit.* FROM previous.sync_units AS unit JOIN begun USING (kind, key)
    WHERE gone = 0 AND (kind, key) NOT IN (SELECT kind, key FROM stays) AND (kind <> 'agents' OR ${isGiven})`);
  awaitReturn(
    db,
    others.map(({ id }) => id),
    db.all(`SELECT kind, key, at FROM away AS unit WHERE ${hasAnother} AND ${isGiven}`),
  );
  const wasRemoved = ['conversations', 'tasks', 'messages']
    .map((kind) => `(kind = '${kind}' AND NOT ${isHere(kind, 'key')})`)
    .join(' OR ');
  // Whoever was away has yet to hear what had been removed since.
  db.exec(`DELETE FROM away AS unit WHERE ${hasAnother};
    INSERT INTO away SELECT * FROM previous.sync_units WHERE gone = 1 AND (${wasRemoved})
      AND (kind, key) NOT IN (SELECT kind, key FROM main.sync_units WHERE gone = 1)`);
  const isAgent = "id IN (SELECT key FROM away WHERE kind = 'agents')";
  bring(db, 'agents', isAgent, { archived_at: String(now), device_id: 'NULL' });
  bring(db, 'sync_units', '(kind, key) IN (SELECT kind, key FROM away)', { gone: '0' });
  db.run('INSERT OR REPLACE INTO main.sync_marks SELECT kind, key, max(at, ?) FROM away', [now]);
  db.run('DROP TABLE away');
}

/** That PC may be put back too, before it was linked again. */
function awaitReturn(db: Database, pcs: string[], records: Awaited['records']): void {
  const earlier = db.get('SELECT value FROM previous.kv WHERE ns = ? AND key = ?', [...awaitedPlace]);
  const all = [...(parseJsonOr<Partial<Awaited>>(earlier?.value, {}).records ?? []), ...records];
  if (all.length > 0) new KvStore(db).set(...awaitedPlace, { pcs, records: all } satisfies Awaited, 0);
}
