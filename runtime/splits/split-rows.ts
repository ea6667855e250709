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
import type { SplitGroup, SplitPart } from '../../common/records/split.ts';
import type { SqlValue } from '../storage/database.ts';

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

export function groupToRow(group: SplitGroup): Record<string, SqlValue> {
  return {
    ...plainRow(group, groupColumns),
    source: orNull(group.origin?.source),
    source_label: orNull(group.origin?.label),
    ultra: boolToInt(group.ultra),
    parent_session: jsonOrNull(group.parentSession),
  };
}

export function groupFromRow(row: Row): SplitGroup {
  const source = row.source ? String(row.source) : undefined;
  return dropUndefined({
    ...plainFields(row, groupColumns),
    origin: source && { source, label: String(row.source_label ?? source) },
    ultra: intToBool(row.ultra),
    parentSession: jsonObject(row.parent_session),
    parts: Number(row.parts),
  } as SplitGroup);
}

export function partToRow(part: SplitPart): Record<string, SqlValue> {
  return {
    ...plainRow(part, partColumns),
    after: toJson(part.after),
    worktree: boolToInt(part.worktree),
    pick: jsonOrNull(part.pick),
    fork: jsonOrNull(part.fork),
    branch: jsonOrNull(part.branch),
  };
}

export function partFromRow(row: Row): SplitPart {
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

function plainRow<Field extends string>(record: object, columns: Columns<Field>): Record<string, SqlValue> {
  const values = record as Record<string, SqlValue | undefined>;
  return Object.fromEntries(fieldsOf(columns).map((field) => [columns[field], orNull(values[field])]));
}

function plainFields<Field extends string>(row: Row, columns: Columns<Field>) {
  return Object.fromEntries(fieldsOf(columns).map((field) => [field, orUndefined(row[columns[field]])]));
}

function fieldsOf<Field extends string>(columns: Columns<Field>): Field[] {
  return Object.keys(columns) as Field[];
}
