import { boolToInt, jsonOrNull, orNull, toJson } from '../../../common/columns.ts';
import type { Task } from '../../../common/records/task.ts';
import type { SqlValue } from '../../storage/database.ts';

/** The columns that a save writes. */
export function changingColumns(task: Task): Record<string, SqlValue> {
  return {
    message_id: orNull(task.messageId),
    parent_id: orNull(task.parentId),
    kind: task.kind,
    title: task.title,
    notes: task.notes,
    status: task.status,
    assignee_kind: task.assigneeKind,
    assignee_id: orNull(task.assigneeId),
    assigned_by: orNull(task.assignedBy),
    priority: task.priority,
    // "in 0.3333 h" is a time too, and the column takes whole milliseconds only.
    at: task.at === undefined ? null : Math.round(task.at),
    minutes: orNull(task.minutes),
    depends_on: toJson(task.dependsOn ?? []),
    done_when: orNull(task.doneWhen),
    widget: jsonOrNull(task.widget),
    waiting_on: jsonOrNull(task.waitingOn),
    result: jsonOrNull(task.result),
    ledger: toJson(task.ledger),
    sort: task.sort,
    rev: task.rev,
    updated_at: task.updatedAt,
    completed_at: orNull(task.completedAt),
    private: boolToInt(task.private),
  };
}

/** The columns that a save fills but never clears: null keeps what is stored. */
export function fillingColumns(task: Task): Record<string, SqlValue> {
  return {
    files: task.files?.length ? toJson(task.files) : null,
    space_id: orNull(task.spaceId),
    source: task.origin?.source || null,
    source_label: task.origin?.source ? task.origin.label : null,
  };
}

export function allColumns(task: Task, clientId: string | undefined): Record<string, SqlValue> {
  return {
    id: task.id,
    conversation_id: orNull(task.conversationId),
    client_id: orNull(clientId),
    created_by: task.createdBy,
    created_at: task.createdAt,
    ...changingColumns(task),
    ...fillingColumns(task),
    files: toJson(task.files ?? []),
  };
}
