import { accountColumns } from './account-columns.ts';
import { agentColumns } from './agent-columns.ts';
import { chatColumns } from './chat-columns.ts';
import { entryColumns } from './entry-columns.ts';
import { lineColumns } from './line-columns.ts';
import { personColumns } from './person-columns.ts';
import { type FieldOf, fieldOf } from './record-of.ts';
import { type SharedColumn, single, whole } from './shared-column.ts';
import { spaceColumns } from './space-columns.ts';
import { taskColumns } from './task-columns.ts';

/**
 * Of every column that the company's devices share: with what it is merged, whose it is, and what a member gets of it. A
 * column without an entry fails the test beside `shared-tables.ts`. The names of parts stand on the wire, so none may change.
 */
export const sharedColumns = {
  files: {
    id: whole,
    name: whole,
    mime: whole,
    size: whole,
    created_at: whole,
    width: whole,
    height: whole,
    duration_ms: whole,
  },
  spaces: spaceColumns,
  people: personColumns,
  conversations: chatColumns,
  // All of it goes to the PC on which the agent runs.
  agents: agentColumns,
  tasks: taskColumns,
  schedules: {
    id: whole,
    owner_id: single,
    conversation_id: single,
    task_id: single,
    kind: single,
    title: single,
    spec: single,
    payload: single,
    active: single,
    created_at: whole,
  },
  accounts: accountColumns,
  messages: lineColumns,
  // PCs that changed the text apart join it, line by line.
  chat_notes: {
    conversation_id: whole,
    text: whole,
    version: whole,
    updated_at: whole,
    updated_by: whole,
    lines: whole,
  },
  knowledge: {
    id: whole,
    scope: whole,
    scope_id: whole,
    kind: whole,
    title: whole,
    body: whole,
    tags: whole,
    source: whole,
    confidence: whole,
    pinned: whole,
    valid_from: whole,
    valid_to: whole,
    recorded_at: whole,
    expired_at: whole,
    supersedes: whole,
    created_by: whole,
  },
  calendar_events: entryColumns,
} as const satisfies Record<string, Readonly<Record<string, SharedColumn>>>;

type Tables = typeof sharedColumns;
type ColumnsThat<Table extends keyof Tables, Holds extends SharedColumn> = {
  [Column in keyof Tables[Table]]: Tables[Table][Column] extends Holds ? Column : never;
}[keyof Tables[Table]] &
  string;

/** The columns of a table of which that holds, with what the code calls each. */
export function columnsThat<Table extends keyof Tables, const Holds extends SharedColumn>(
  table: Table,
  holds: Holds,
): { [Column in ColumnsThat<Table, Holds>]: FieldOf<Column> } {
  const columns = Object.entries<SharedColumn>(sharedColumns[table]);
  const wanted = Object.entries(holds) as [keyof SharedColumn, unknown][];
  const found = columns.filter(([, column]) => wanted.every(([name, value]) => column[name] === value));
  return Object.fromEntries(found.map(([column]) => [column, fieldOf(column)])) as ReturnType<
    typeof columnsThat<Table, Holds>
  >;
}

type Path<Table extends Tables[keyof Tables]> = {
  [Column in keyof Table & string]: Table[Column] extends { fields: infer Fields }
    ? Column | `${Column}.${keyof Fields & string}`
    : Column;
}[keyof Table & string];

/** A column, or with a dot a field of one. */
export type SharedPath<Table extends keyof Tables> = Path<Tables[Table]>;

/**
 * Whose say it is on a member's PC, where a record of the company is a view: what the company's view leaves out is as much
 * the member's own as what is each person's. The page offers no change of what is the company's.
 */
export function sayOfMember<Table extends keyof Tables>(
  table: Table,
  path: SharedPath<Table>,
): 'own' | 'shared' | 'company' {
  const [column = '', field = ''] = path.split('.');
  const entry = (sharedColumns[table] as Readonly<Record<string, SharedColumn>>)[column];
  const { own: isOwn, member } = (field ? entry?.fields?.[field] : entry) ?? {};
  if (isOwn || !member) return 'own';
  return member === 'read' ? 'company' : 'shared';
}

/** What a member's device gets of a table's record, or of an object in one of its columns. */
export function shownToMembers(entries: Readonly<Record<string, SharedColumn>>): string[] {
  return Object.keys(entries).filter((name) => entries[name]?.member !== undefined);
}
