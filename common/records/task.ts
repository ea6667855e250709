import {
  dropUndefined,
  intToBool,
  jsonList,
  jsonObject,
  numberOrUndefined,
  type Row,
  textOrUndefined,
} from '../columns.ts';
import { humanId } from '../ids.ts';
import type { JsonObject } from '../json.ts';
import { chatOrigin, type Origin } from '../origin.ts';
import type { Attachment } from './message.ts';
import type { TaskLedger } from './task-ledger.ts';

export type TaskStatus = 'open' | 'waiting' | 'done' | 'dropped';
export type AssigneeKind = 'agent' | 'human' | 'team';

export interface WaitingOn {
  /** A person or agent (`who`), other tasks (`ids`), something outside the company, or a pause by `who`. */
  on: 'who' | 'task' | 'outside' | 'paused';
  who?: string;
  ids?: string[];
  why: string;
  /** The colleagues for whom an agent wrote `why`. */
  behind?: string[];
  since: number;
  /** When to follow up. */
  until?: number;
  /** The person put it off until `until`. */
  later?: boolean;
  followedUp?: boolean;
}

export interface Evidence {
  kind: 'file' | 'link' | 'tool' | 'check' | 'note' | 'screenshot';
  label: string;
  ref?: string;
}

export interface TaskResult {
  summary: string;
  evidence: Evidence[];
  verification: 'reported_by_human' | 'claimed_by_agent' | 'verified';
  verificationNote?: string;
  /** Side work done on the way, one line each. */
  alsoHandled?: string[];
  /** The tasks and reminders that the work left behind. */
  followUps?: { label: string; taskId?: string; scheduleId?: string }[];
  /** The answer that closed an ask: any JSON value. */
  answer?: unknown;
  /** The turn that finished it. */
  runId?: string;
  /** No finish lines and no notices to the givers. */
  quiet?: boolean;
  /** The colleagues who worded it, or for whom an agent did. */
  behind?: string[];
}

export interface Task {
  id: string;
  kind: 'quest' | 'todo';
  title: string;
  notes: string;
  status: TaskStatus;
  assigneeKind: AssigneeKind;
  /** Absent for the owner's own to-dos and for work that nobody has yet. */
  assigneeId?: string;
  assignedBy?: string;
  createdBy: string;
  priority: number;
  sort: number;
  rev: number;
  ledger: TaskLedger;
  conversationId?: string;
  spaceId?: string;
  messageId?: string;
  parentId?: string;
  doneWhen?: string;
  origin?: Origin;
  at?: number;
  minutes?: number;
  widget?: JsonObject;
  waitingOn?: WaitingOn;
  result?: TaskResult;
  private?: true;
  dependsOn?: string[];
  files?: Attachment[];
  createdAt: number;
  updatedAt: number;
  completedAt?: number;
  /** On a member's PC, where the task service says so: it is the company's that the person works for, and a view here. */
  ofCompany?: true;
}

/** A task as the task service hands it out. */
export interface TaskView extends Task {
  /** Its to-dos, in their order. */
  steps: Task[];
  progress: { done: number; total: number };
  /** As the person sees it; empty without a chat. */
  conversationTitle: string;
  /** An agent's turn works on it now. */
  running: boolean;
}

export function taskFromRow(row: Row): Task {
  const ownersOwn = row.assignee_kind === 'human' && row.assignee_id === humanId;
  return dropUndefined<Task>({
    id: String(row.id),
    kind: row.kind === 'quest' ? 'quest' : 'todo',
    title: String(row.title),
    notes: String(row.notes),
    status: row.status as TaskStatus,
    assigneeKind: row.assignee_kind as AssigneeKind,
    assigneeId: ownersOwn ? undefined : textOrUndefined(row.assignee_id),
    assignedBy: textOrUndefined(row.assigned_by),
    createdBy: String(row.created_by),
    priority: Number(row.priority),
    sort: Number(row.sort),
    rev: Number(row.rev),
    ledger: jsonObject<TaskLedger>(row.ledger) ?? {},
    conversationId: textOrUndefined(row.conversation_id),
    spaceId: textOrUndefined(row.space_id),
    messageId: textOrUndefined(row.message_id),
    parentId: textOrUndefined(row.parent_id),
    doneWhen: textOrUndefined(row.done_when),
    origin: taskOrigin(row),
    at: numberOrUndefined(row.at),
    minutes: numberOrUndefined(row.minutes),
    widget: jsonObject(row.widget),
    waitingOn: jsonObject<WaitingOn>(row.waiting_on),
    result: jsonObject<TaskResult>(row.result),
    private: intToBool(row.private) || undefined,
    dependsOn: filledList<string>(row.depends_on),
    files: filledList<Attachment>(row.files),
    createdAt: Number(row.created_at),
    updatedAt: Number(row.updated_at),
    completedAt: numberOrUndefined(row.completed_at),
  });
}

function taskOrigin(row: Row): Origin | undefined {
  if (row.source) return { source: String(row.source), label: String(row.source_label ?? row.source) };
  return row.conversation_id ? chatOrigin(String(row.conversation_id)) : undefined;
}

function filledList<T>(column: unknown): T[] | undefined {
  const list = jsonList<T>(column);
  return list.length > 0 ? list : undefined;
}
