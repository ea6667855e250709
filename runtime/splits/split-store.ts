import { dropUndefined, toJson } from '../../common/columns.ts';
import type { SplitGroup, SplitGroupStatus, SplitPart, SplitPartStatus } from '../../common/records/split.ts';
import type { Database, SqlValue } from '../storage/database.ts';
import { groupFromRow, groupToRow, partFromRow, partToRow } from './split-rows.ts';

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

interface SplitFilter {
  groupId?: string;
  groupIds?: readonly string[];
  agentId?: string;
  statuses?: readonly SplitPartStatus[];
}

/** A field that is named without a value is cleared. */
type GroupPatch = Partial<Pick<SplitGroup, 'status' | 'startedAt' | 'endedAt' | 'gatheredAt' | 'parentSession'>>;
export type SplitPatch = Partial<Omit<SplitPart, 'id' | 'groupId' | 'agentId' | 'idx' | 'of' | 'createdAt'>>;

// Parts are numbered from 1 and none is ever taken out, so the highest number is their count.
const selectGroups =
  'SELECT *, (SELECT MAX(idx) FROM splits WHERE group_id = split_groups.id) AS parts FROM split_groups';
const selectSplits =
  'SELECT *, (SELECT MAX(idx) FROM splits AS others WHERE others.group_id = splits.group_id) AS "of" FROM splits';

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

/** The indexes begin with the agent: naming every agent lets a search by status alone use them. */
const ofAnyAgent = 'agent_id IN (SELECT id FROM agents)';

function conditions(tests: Record<string, string | readonly string[] | undefined>) {
  const given = Object.entries(tests).filter(([, value]) => value !== undefined);
  return {
    where: [ofAnyAgent, ...given.map(([test]) => test)].join(' AND '),
    params: given.map(([, value]) => (typeof value === 'string' ? value : toJson(value))),
  };
}
