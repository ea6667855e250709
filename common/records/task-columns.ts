import type { JsonObject } from '../json.ts';
import {
  called,
  cell,
  maybeList,
  maybeNumber,
  maybeObject,
  maybeText,
  maybeTime,
  maybeTrue,
  number,
  object,
  text,
  word,
} from './cells.ts';
import type { Attachment } from './message.ts';
import { type Field, read, type SharedColumn, single, whole, wholeRead } from './shared-column.ts';
import type { AssigneeKind, TaskResult, TaskStatus, WaitingOn } from './task.ts';
import type { TaskLedger } from './task-ledger.ts';

const ledgerFields = {
  movedAt: read,
  plan: { member: 'ask' },
  checklist: { with: 'plan', member: 'read' },
  item: read,
  again: read,
  team: read,
  askedIn: read,
  askedFor: read,
  typedOn: single,
  quoted: single,
  hearing: single,
  facts: read,
  doneCount: read,
  ringedAt: read,
  changes: single,
  undoable: read,
  givers: read,
  had: single,
  left: single,
  released: single,
  toldAtHome: single,
  behind: single,
  partner: single,
  answers: single,
  notedBy: read,
  typed: single,
  passes: read,
  routed: read,
  escalated: read,
  failed: read,
} as const satisfies Record<keyof TaskLedger, Field>;

const taskKind = cell<'quest' | 'todo'>(
  (stored) => (stored === 'quest' ? 'quest' : 'todo'),
  (kind) => kind,
);

/** A task as it is stored, and by that the record, what a patch of it may hold and what a colleague may change. */
export const taskColumns = {
  id: { kept: text, ...wholeRead },
  /** The chat with the line that asks for it. Without such a line it may still have come from a chat: `sourceChatId`. */
  conversation_id: { kept: maybeText, ...read },
  message_id: { kept: maybeText, ...read },
  parent_id: { kept: maybeText, member: 'ask', undo: true },
  kind: { kept: taskKind, member: 'read', undo: true },
  title: { kept: called, member: 'change', undo: true },
  notes: { kept: text, member: 'change', undo: true },
  status: { kept: word<TaskStatus>(), member: 'read', undo: true },
  waiting_on: { kept: maybeObject<WaitingOn>(), with: 'status', member: 'read', undo: true },
  result: { kept: maybeObject<TaskResult>(), with: 'status', member: 'read', undo: true },
  completed_at: { kept: maybeNumber, with: 'status', member: 'read', undo: true },
  assignee_kind: { kept: word<AssigneeKind>(), member: 'ask', undo: true },
  /** Absent for the owner's own to-dos and for work that nobody has yet. */
  assignee_id: { kept: maybeText, with: 'assignee_kind', member: 'ask', undo: true },
  assigned_by: { kept: maybeText, with: 'assignee_kind', member: 'read' },
  created_by: { kept: text, ...wholeRead },
  priority: { kept: number, member: 'change', undo: true },
  /** When its person does it: a time, or with `isDayOnly` a day. Putting it off moves this. */
  at: { kept: maybeTime, member: 'change', undo: true },
  minutes: { kept: maybeNumber, with: 'at', member: 'change', undo: true },
  depends_on: { kept: maybeList<string>(), member: 'read', undo: true },
  done_when: { kept: maybeText, member: 'change', undo: true },
  widget: { kept: maybeObject<JsonObject>(), member: 'read', undo: true },
  ledger: { kept: object<TaskLedger>({}), member: 'read', fields: ledgerFields },
  sort: { kept: number, own: true, member: 'read' },
  rev: { kept: number, ...whole },
  client_id: whole,
  created_at: { kept: number, ...wholeRead },
  updated_at: { kept: number, ...wholeRead },
  private: { kept: maybeTrue, member: 'read', undo: true },
  space_id: { kept: maybeText, ...single },
  // The task's origin.
  source: read,
  source_label: { with: 'source', member: 'read' },
  files: { kept: maybeList<Attachment>(), ...read },
} as const satisfies Readonly<Record<string, SharedColumn & Undoable>>;

/** Whatever people change in a task, they can take back. */
type Undoable = { member?: 'read' } | { member: 'ask' | 'change'; undo: true };
