import {
  boolToInt,
  dropUndefined,
  intToBool,
  jsonList,
  jsonObject,
  jsonOrNull,
  orNull,
  orUndefined,
  type Row,
  toJson,
} from '../../common/columns.ts';
import type { SplitGroup, SplitGroupStatus, SplitPart, SplitPartStatus } from '../../common/records/split.ts';
import type { Database, SqlValue } from '../storage/database.ts';

type Columns<Field extends string> = Record<Field, string>;

/** The fields that are stored as they are. */
const groupColumns = {
  id: 'id',
  agentId: 'agent_id',
  parentRunId: 'parent_run_id',
  conversationId: 'conversation_id',
  taskId: 'task_id',
  thread: 'thread',
  modeKey: 'mode_key',
  cwd: 'cwd',
  goal: 'goal',
  status: 'status',
  createdAt: 'created_at',
  startedAt: 'started_at',
  endedAt: 'ended_at',
  gatheredAt: 'gathered_at',
} satisfies Columns<Exclude<keyof SplitGroup, 'parts' | 'origin' | 'ultra' | 'parentSession'>>;

const partColumns = {
  id: 'id',
  groupId: 'group_id',
  agentId: 'agent_id',
  idx: 'idx',
  title: 'title',
  brief: 'brief',
  returns: 'returns',
  context: 'context',
  model: 'model',
  effort: 'effort',
  temperature: 'temperature',
  chat: 'chat',
  status: 'status',
  attempts: 'attempts',
  error: 'error',
  createdAt: 'created_at',
  startedAt: 'started_at',
  endedAt: 'ended_at',
  gatheredAt: 'gathered_at',
} satisfies Columns<Exclude<keyof SplitPart, 'of' | 'after' | 'worktree' | 'pick' | 'fork' | 'branch'>>;

// Parts are numbered from 1 and none is ever taken out, so the highest number is their count.
const selectGroups =
  'SELECT *, (SELECT MAX(idx) FROM splits WHERE group_id = split_groups.id) AS parts FROM split_groups';
const selectSplits =
  'SELECT *, (SELECT MAX(idx) FROM splits AS others WHERE others.group_id = splits.group_id) AS "of" FROM splits';

export type SplitPatch = Partial<Omit<SplitPart, 'id' | 'groupId' | 'agentId' | 'idx' | 'of' | 'createdAt'>>;

interface GroupFilter {
  agentId?: string;
  parentRunId?: string;
  conversationId?: string;
  taskId?: string;
  thread?: string;
  statuses?: readonly SplitGroupStatus[];
  limit?: number;
  skip?: number;
}

/** A field that is named without a value is cleared. */
type GroupPatch = Partial<Pick<SplitGroup, 'status' | 'startedAt' | 'endedAt' | 'gatheredAt' | 'parentSession'>>;

interface SplitFilter {
  groupId?: string;
  groupIds?: readonly string[];
  agentId?: string;
  statuses?: readonly SplitPartStatus[];
}

/** The tables `split_groups` and `splits`. */
export class SplitStore {
  constructor(private readonly db: Database) {}

  getGroup(id: string): SplitGroup | undefined {
    const row = this.db.get(`${selectGroups} WHERE id = ?`, [id]);
    return row && groupFromRow(row);
  }

  /** Newest first. */
  listGroups(filter: GroupFilter = {}): SplitGroup[] {
    const { where, params } = conditions({
      'agent_id = ?': filter.agentId,
      'parent_run_id = ?': filter.parentRunId,
      'conversation_id = ?': filter.conversationId,
      'task_id = ?': filter.taskId,
      'thread = ?': filter.thread,
      'status IN (SELECT value FROM json_each(?))': filter.statuses,
    });
    const limit = filter.limit === undefined ? -1 : Math.max(1, Math.floor(filter.limit));
    const sql = `${selectGroups} WHERE ${where} ORDER BY created_at DESC, rowid DESC LIMIT +? OFFSET +?`;
    return this.db.all(sql, [...params, limit, filter.skip ?? 0]).map(groupFromRow);
  }

  saveGroup(group: SplitGroup): void {
    this.#save('split_groups', groupToRow(group));
  }

  updateGroup(id: string, patch: GroupPatch): SplitGroup | undefined {
    const group = this.getGroup(id);
    const changed = group && dropUndefined<SplitGroup>({ ...group, ...patch });
    if (changed) this.saveGroup(changed);
    return changed;
  }

  getSplit(id: string): SplitPart | undefined {
    const row = this.db.get(`${selectSplits} WHERE id = ?`, [id]);
    return row && partFromRow(row);
  }

  /** In the order in which they were made. */
  listSplits({ groupId, groupIds, agentId, statuses }: SplitFilter = {}): SplitPart[] {
    const { where, params } = conditions({
      'group_id = ?': groupId,
      'group_id IN (SELECT value FROM json_each(?))': groupIds,
      'agent_id = ?': agentId,
      'status IN (SELECT value FROM json_each(?))': statuses,
    });
    return this.db.all(`${selectSplits} WHERE ${where} ORDER BY created_at, group_id, idx`, params).map(partFromRow);
  }

  saveSplit(part: SplitPart): void {
    this.#save('splits', partToRow(part));
  }

  updateSplit(id: string, patch: SplitPatch): SplitPart | undefined {
    const part = this.getSplit(id);
    const changed = part && dropUndefined<SplitPart>({ ...part, ...patch });
    if (changed) this.saveSplit(changed);
    return changed;
  }

  #save(table: 'split_groups' | 'splits', row: Record<string, SqlValue>): void {
    const names = Object.keys(row).map((name) => `"${name}"`);
    const changes = names.filter((name) => name !== '"id"').map((name) => `${name} = excluded.${name}`);
    this.db.run(
      `INSERT INTO ${table} (${names}) VALUES (${names.map(() => '?')}) ON CONFLICT (id) DO UPDATE SET ${changes}`,
      Object.values(row),
    );
  }
}

function groupFromRow(row: Row): SplitGroup {
  const source = row.source ? String(row.source) : undefined;
  return dropUndefined({
    ...plainFields(row, groupColumns),
    origin: source && { source, label: String(row.source_label ?? source) },
    ultra: intToBool(row.ultra),
    parentSession: jsonObject(row.parent_session),
    parts: Number(row.parts),
  } as SplitGroup);
}

function plainFields<Field extends string>(row: Row, columns: Columns<Field>) {
  return Object.fromEntries(fieldsOf(columns).map((field) => [field, orUndefined(row[columns[field]])]));
}

function fieldsOf<Field extends string>(columns: Columns<Field>): Field[] {
  return Object.keys(columns) as Field[];
}

function conditions(tests: Record<string, string | readonly string[] | undefined>) {
  const given = Object.entries(tests).filter(([, value]) => value !== undefined);
  return {
    where: [ofAnyAgent, ...given.map(([test]) => test)].join(' AND '),
    params: given.map(([, value]) => (typeof value === 'string' ? value : toJson(value))),
  };
}

/** The indexes begin with the agent: naming every agent lets a search by status alone use them. */
const ofAnyAgent = 'agent_id IN (SELECT id FROM agents)';

function groupToRow(group: SplitGroup): Record<string, SqlValue> {
  return {
    ...plainRow(group, groupColumns),
    source: orNull(group.origin?.source),
    source_label: orNull(group.origin?.label),
    ultra: boolToInt(group.ultra),
    parent_session: jsonOrNull(group.parentSession),
  };
}

function plainRow<Field extends string>(record: object, columns: Columns<Field>): Record<string, SqlValue> {
  const values = record as Record<string, SqlValue | undefined>;
  return Object.fromEntries(fieldsOf(columns).map((field) => [columns[field], orNull(values[field])]));
}

function partFromRow(row: Row): SplitPart {
  return dropUndefined({
    ...plainFields(row, partColumns),
    after: jsonList(row.after).filter(Number.isInteger),
    worktree: intToBool(row.worktree),
    pick: jsonObject(row.pick),
    fork: jsonObject(row.fork),
    branch: jsonObject(row.branch),
    of: Number(row.of),
  } as SplitPart);
}

function partToRow(part: SplitPart): Record<string, SqlValue> {
  return {
    ...plainRow(part, partColumns),
    after: toJson(part.after),
    worktree: boolToInt(part.worktree),
    pick: jsonOrNull(part.pick),
    fork: jsonOrNull(part.fork),
    branch: jsonOrNull(part.branch),
  };
}
