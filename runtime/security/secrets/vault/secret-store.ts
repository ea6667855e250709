import { jsonList } from '../../../../common/columns.ts';
import type { GroupKind, SecretKind } from '../../../../common/records/secret.ts';
import type { Database, SqlParams } from '../../../storage/database.ts';
import { ownNumbers } from '../../../storage/numbers/device-numbers.ts';

interface EntryRow {
  id: string;
  label: string;
  description: string | null;
  /** Null on a field of a group, and on rows from before there were routes. */
  route: string | null;
  tags: string[];
  source: string | null;
  createdAt: number;
  createdBy: string | null;
  lastUsedAt: number | null;
  uses: number;
}

export interface GroupRow extends EntryRow {
  kind: GroupKind;
}

export interface SecretRow extends EntryRow {
  kind: SecretKind;
  /** Null when the value was never stored on this PC. */
  cipher: Uint8Array | null;
  hint: string | null;
  groupId: string | null;
  field: string | null;
  conversationId: string | null;
}

export type ListedSecret = Omit<SecretRow, 'cipher'>;

/** What a save writes: all but the count of uses. */
export type WrittenRow<Row> = Omit<Row, 'lastUsedAt' | 'uses'>;

/** `keeps`: once a row is there, a save changes it no more. */
interface Column {
  name: string;
  keeps?: true;
}

const entryColumns: Record<keyof EntryRow, Column> = {
  id: { name: 'id', keeps: true },
  label: { name: 'label' },
  description: { name: 'description' },
  route: { name: 'route' },
  tags: { name: 'tags' },
  source: { name: 'source' },
  createdAt: { name: 'created_at', keeps: true },
  createdBy: { name: 'created_by', keeps: true },
  lastUsedAt: { name: 'last_used_at' },
  uses: { name: 'uses' },
};
const groupColumns: Record<keyof GroupRow, Column> = { ...entryColumns, kind: { name: 'kind', keeps: true } };
const secretColumns: Record<keyof SecretRow, Column> = {
  ...entryColumns,
  kind: { name: 'kind' },
  cipher: { name: 'cipher' },
  hint: { name: 'hint' },
  groupId: { name: 'group_id' },
  field: { name: 'field' },
  conversationId: { name: 'conversation_id', keeps: true },
};
const { cipher: _, ...listedColumns } = secretColumns;

const groupRows = `SELECT ${selected(groupColumns)} FROM secret_groups`;
const secretRows = `SELECT ${selected(secretColumns)} FROM secrets`;
const putGroupRow = saving('secret_groups', groupColumns, `'["*"]'`);
const putSecretRow = saving('secrets', secretColumns, `IIF(:groupId IS NULL, '["*"]', '[]')`);
const byLabel = 'ORDER BY label COLLATE NOCASE, id';
const byAge = 'ORDER BY created_at, rowid';

export class SecretStore {
  /** Counts the changes, for whoever keeps what was read. Uses are no changes, for there are many: see `used`. */
  version = 0;
  /** The secrets and groups that were used since somebody last emptied this. */
  readonly used = new Set<string | null>();

  constructor(private readonly db: Database) {}

  secret(id: string | undefined): SecretRow | undefined {
    return id ? this.#rows<SecretRow>(`${secretRows} WHERE id = ?`, [id])[0] : undefined;
  }

  /** Without their values: to hand out thousands of ciphers takes longer than all else. */
  byLabel(): ListedSecret[] {
    return this.#rows(`SELECT ${selected(listedColumns)} FROM secrets ${byLabel}`);
  }

  oldestFirst(): SecretRow[] {
    return this.#rows(`${secretRows} ${byAge}`);
  }

  fieldsOf(groupId: string): SecretRow[] {
    return this.#rows(`${secretRows} WHERE group_id = ? ${byAge}`, [groupId]);
  }

  group(id: string | null | undefined): GroupRow | undefined {
    return id ? this.#rows<GroupRow>(`${groupRows} WHERE id = ?`, [id])[0] : undefined;
  }

  groups(): GroupRow[] {
    return this.#rows(`${groupRows} ${byLabel}`);
  }

  /** The number of this PC in its company. */
  get pc(): number {
    return ownNumbers(this.db)?.device ?? 1;
  }

  ids(table: 'secrets' | 'secret_groups'): { id: string }[] {
    return this.db.all(`SELECT id FROM ${table}`);
  }

  /** Whether a secret or a group has it. */
  hasId(id: string): boolean {
    const sql = 'SELECT 1 FROM secrets WHERE id = :id UNION ALL SELECT 1 FROM secret_groups WHERE id = :id';
    return this.db.get(sql, { id }) !== undefined;
  }

  /** What these name as their credential. An account may name it by its handle. */
  idsNamedIn(table: 'accounts' | 'bridges' | 'calendar_sources'): string[] {
    const sql = `SELECT REPLACE(secret_id, 'secret://', '') AS id FROM ${table} WHERE secret_id IS NOT NULL`;
    return this.db.all<{ id: string }>(sql).map(({ id }) => id);
  }

  /** Of these, what only this PC uses: its bridges' tokens, and the sign-ins that the app made for its calendars. */
  idsOfThisPc(): string[] {
    const sql = `SELECT secret_id AS id FROM bridges
      UNION SELECT id FROM secrets WHERE created_by = 'system' AND id IN (SELECT secret_id FROM calendar_sources)`;
    return this.db.all<{ id: string }>(sql).map(({ id }) => id);
  }

  putSecret(row: WrittenRow<SecretRow>): void {
    this.#write(putSecretRow, { ...row, description: row.description ?? '', tags: JSON.stringify(row.tags) });
  }

  /** `fields` are all that the group has from now on. */
  putGroup(group: WrittenRow<GroupRow>, fields: WrittenRow<SecretRow>[], removedIds: string[]): void {
    this.db.tx(() => {
      this.#write(putGroupRow, { ...group, tags: JSON.stringify(group.tags) });
      for (const id of removedIds) this.deleteSecret(id);
      // Two fields may swap their names, and the index on the names is checked row by row.
      this.#write('UPDATE secrets SET field = NULL WHERE group_id = ?', [group.id]);
      for (const field of fields) this.putSecret(field);
    });
  }

  setHint(id: string, hint: string | null): void {
    this.#write('UPDATE secrets SET hint = ? WHERE id = ?', [hint, id]);
  }

  holdsCipher(id: string, cipher: Uint8Array): boolean {
    return this.db.get('SELECT 1 FROM secrets WHERE id = ? AND cipher = ?', [id, cipher]) !== undefined;
  }

  /** False when the row got another value meanwhile. */
  replaceCipher(id: string, old: Uint8Array, fresh: Uint8Array): boolean {
    return this.#write('UPDATE secrets SET cipher = ? WHERE id = ? AND cipher = ?', [fresh, id, old]).changes === 1;
  }

  countUse({ id, groupId }: SecretRow, at: number): void {
    this.db.tx(() => {
      this.db.run('UPDATE secrets SET last_used_at = ?, uses = uses + 1 WHERE id = ?', [at, id]);
      this.db.run('UPDATE secret_groups SET last_used_at = ?, uses = uses + 1 WHERE id = ?', [at, groupId]);
    });
    this.used.add(id).add(groupId);
  }

  deleteSecret(id: string): void {
    this.#write('DELETE FROM secrets WHERE id = ?', [id]);
  }

  /** Gives the ids of the fields that went with it. */
  deleteGroup(id: string): string[] {
    const fieldIds = this.fieldsOf(id).map((field) => field.id);
    this.#write('DELETE FROM secret_groups WHERE id = ?', [id]);
    return fieldIds;
  }

  #write(sql: string, params: SqlParams): { changes: number } {
    this.version++;
    return this.db.run(sql, params);
  }

  #rows<Row extends EntryRow>(sql: string, params: string[] = []): Row[] {
    return this.db.all<Row>(sql, params).map((row) => ({ ...row, tags: jsonList<string>(row.tags) }));
  }
}

function selected(columns: Record<string, Column>): string {
  return Object.entries(columns)
    .map(([field, { name }]) => `${name} AS ${field}`)
    .join(', ');
}

/** Uses are counted apart. `agents` and `domains` are read by nothing. */
function saving(table: string, columns: Record<string, Column>, agents: string): string {
  const { lastUsedAt: _, uses: __, ...written } = columns;
  const names = Object.values(written).map(({ name }) => name);
  const changes = Object.values(written).flatMap(({ name, keeps }) => (keeps ? [] : `${name} = excluded.${name}`));
  return `INSERT INTO ${table} (${names}, agents) VALUES (${Object.keys(written).map((field) => `:${field}`)}, ${agents})
    ON CONFLICT (id) DO UPDATE SET ${changes}, agents = excluded.agents, domains = '[]'`;
}
