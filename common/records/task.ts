import type { Row } from '../columns.ts';
import { humanId } from '../ids.ts';
import { chatOrigin, type Origin, originChatId } from '../origin.ts';
import type { closedStatuses, openStatuses } from '../tasks/task-state.ts';
import { type RecordOf, RowForm } from './record-of.ts';
import { taskColumns } from './task-columns.ts';

export const assigneeKinds = ['team', 'agent', 'human'] as const;
export const evidenceKinds = ['file', 'link', 'tool', 'check', 'note', 'screenshot'] as const;

export type TaskStatus = (typeof openStatuses | typeof closedStatuses)[number];
export type AssigneeKind = (typeof assigneeKinds)[number];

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
  /** It was paused with all agent work. Once that goes on, the person is asked whether this does, too. */
  byStop?: true;
  /** The turn with which its agent gave up: the person can have it tried again. */
  gaveUp?: string;
}

export interface Evidence {
  kind: (typeof evidenceKinds)[number];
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
  /** The line that says it in the chat: the one that it made there, or the person's own words. */
  said?: string;
  /** The turn that finished it. */
  runId?: string;
  /** No finish lines and no notices to the givers. */
  quiet?: boolean;
  /** The colleagues who worded it, or for whom an agent did. */
  behind?: string[];
}

export interface Task extends RecordOf<typeof taskColumns> {
  /** Its label names a chat as it was called then: `sourceChatId` tells which one it is. */
  origin?: Origin;
  /** On a member's PC, where the task service says so: it is the company's that the person works for, and a view here. */
  ofCompany?: true;
}

/** The chat that it came from, whether or not a line there asks for it. */
export function sourceChatId({ conversationId, origin }: Pick<Task, 'conversationId' | 'origin'>): string | undefined {
  return conversationId ?? originChatId(origin);
}

/** A task as the task service hands it out. */
export interface TaskView extends Task {
  /** Its to-dos, in their order. */
  steps: Task[];
  progress: { done: number; total: number };
  /** Of `conversationId`, as the person sees it; else empty. */
  conversationTitle: string;
  /** An agent's turn works on it now. */
  running: boolean;
}

/** Between a task and its row, but for its origin. */
export const taskForm = new RowForm(taskColumns);

export function taskFromRow(row: Row): Task {
  const isOwnersOwn = row.assignee_kind === 'human' && row.assignee_id === humanId;
  return taskForm.read(row, { origin: taskOrigin(row), ...(isOwnersOwn && { assigneeId: undefined }) });
}

function taskOrigin(row: Row): Origin | undefined {
  if (row.source) return { source: String(row.source), label: String(row.source_label ?? row.source) };
  return row.conversation_id ? chatOrigin(String(row.conversation_id)) : undefined;
}
