import { constants, existsSync } from 'node:fs';
import { copyFile, mkdtemp, readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { type EachField, jsonList, type Row, textOrUndefined } from '../../../../common/columns.ts';
import { humanId } from '../../../../common/ids.ts';
import type { SaveSecretRequest } from '../../../security/secrets/vault/save-secret.ts';
import { schemaVersionOf } from '../../../storage/data-file/schema-version.ts';
import { databaseFile } from '../../../storage/data-paths.ts';
import { Database, type SqlValue } from '../../../storage/database.ts';

export interface OldChat {
  id: string;
  title: string;
  messages: number;
  /** Oldest first. */
  lines: { author: string; kind: string; body: string; at: number }[];
}

export type OldTask = ReturnType<OldDatabase['openTasks']>[number];
export type OldSecretFacts = Required<Pick<SaveSecretRequest, 'label' | 'kind'>> &
  Pick<SaveSecretRequest, 'description' | 'source' | 'route' | 'tags'> & {
    id: string;
  };
export type OldSecret = OldSecretFacts & { cipher?: Uint8Array; groupId?: string; field?: string };

const copyPrefix = 'old-data-';
const factColumns = 'id label kind description source route tags';
const text = (value: unknown) => String(value ?? '');

/**
 * Reads a data file of any age: a missing table has no rows, a missing column is null.
 * Always through a copy, because even a read-only connection puts files of its own beside the one it opens.
 */
export class OldDatabase {
  static async open(oldFolder: string, tempFolder: string): Promise<OldDatabase> {
    const file = databaseFile({ data: oldFolder });
    if (!existsSync(file)) throw new Error('no database in the old folder');
    const folder = await mkdtemp(join(tempFolder, copyPrefix));
    const copy = databaseFile({ data: folder });
    let db: Database | undefined;
    try {
      await copyFile(file, copy, constants.COPYFILE_FICLONE);
      const logSize = existsSync(`${file}-wal`) ? (await stat(`${file}-wal`)).size : 0;
      if (logSize > 0) await copyFile(`${file}-wal`, `${copy}-wal`);
      db = new Database(copy, { readonly: true });
      db.get('SELECT COUNT(*) FROM sqlite_master');
      return new OldDatabase(db, folder);
    } catch (error) {
      db?.close();
      await removeFolder(folder);
      throw error;
    }
  }

  /** The copies that a killed process left behind. */
  static async removeCopies(tempFolder: string): Promise<void> {
    const names = (await readdir(tempFolder)).filter((name) => name.startsWith(copyPrefix));
    for (const name of names) await removeFolder(join(tempFolder, name));
  }

  private constructor(
    private readonly db: Database,
    private readonly folder: string,
  ) {}

  async close(): Promise<void> {
    this.db.close();
    await removeFolder(this.folder);
  }

  schema(): number {
    return schemaVersionOf(this.db);
  }

  agents(): { id: string; name: string; role?: string; archived: boolean }[] {
    return this.#select('agents', 'id name role archived_at').map((row) => ({
      id: text(row.id),
      name: text(row.name || row.id),
      role: text(row.role) || undefined,
      archived: row.archived_at !== null,
    }));
  }

  /** One chat at a time, each with its newest `limit` lines. */
  *chats(limit: number): Generator<OldChat> {
    const inChat = 'WHERE conversation_id = ?';
    const newest = `${inChat} ORDER BY seq DESC, position DESC LIMIT +?`;
    for (const chat of this.#select('conversations', 'id title created_at', 'ORDER BY created_at, position')) {
      const id = text(chat.id);
      const rows = this.#select('messages', 'conversation_id seq author_id kind body created_at', newest, [id, limit]);
      const lines = rows.reverse().map((row) => ({
        author: text(row.author_id),
        kind: text(row.kind) || 'text',
        body: text(row.body),
        at: Number(row.created_at),
      }));
      const all = () => Number(this.db.get(`SELECT COUNT(*) AS n FROM messages ${inChat}`, [id])?.n);
      yield {
        id,
        title: text(chat.title) || 'Untitled chat',
        messages: rows.length < limit ? rows.length : all(),
        lines,
      };
    }
  }

  openTasks() {
    const columns = 'id title notes status assignee_kind assignee_id parent_id created_at';
    const open = "WHERE COALESCE(status, '') NOT IN ('done', 'dropped') ORDER BY created_at, position";
    return this.#select('tasks', columns, open).map((row) => ({
      id: text(row.id),
      title: text(row.title),
      notes: text(row.notes),
      status: text(row.status),
      owner: text(row.assignee_id || (row.assignee_kind === 'human' ? humanId : row.assignee_kind)),
      parentId: textOrUndefined(row.parent_id),
      at: Number(row.created_at),
    }));
  }

  secrets(): OldSecret[] {
    return this.#select('secrets', `${factColumns} cipher group_id field`).map((row) => ({
      ...secretFacts(row),
      cipher: row.cipher instanceof Uint8Array && row.cipher.length > 0 ? row.cipher : undefined,
      groupId: textOrUndefined(row.group_id),
      field: textOrUndefined(row.field),
    }));
  }

  groups(): OldSecretFacts[] {
    return this.#select('secret_groups', factColumns).map(secretFacts);
  }

  /** `position` is the row order. */
  #select(table: string, columns: string, rest = 'ORDER BY position', params: SqlValue[] = []): Row[] {
    const present = this.db.all('SELECT name FROM pragma_table_info(?)', [table]).map(({ name }) => name);
    if (present.length === 0) return [];
    const list = columns.split(' ').map((column) => (present.includes(column) ? column : `NULL AS ${column}`));
    return this.db.all(`SELECT * FROM (SELECT rowid AS position, ${list.join(', ')} FROM ${table}) ${rest}`, params);
  }
}

function secretFacts(row: Row): OldSecretFacts {
  return {
    id: text(row.id),
    label: text(row.label || row.id),
    kind: text(row.kind) || 'other',
    description: text(row.description) || undefined,
    source: textOrUndefined(row.source),
    route: textOrUndefined(row.route),
    tags: jsonList(row.tags).map(text),
  } satisfies EachField<OldSecretFacts>;
}

function removeFolder(folder: string): Promise<void> {
  return rm(folder, { recursive: true, force: true, maxRetries: 3 });
}
