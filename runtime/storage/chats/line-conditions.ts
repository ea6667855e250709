// Conditions on one row of `messages`, named `m`.

/** The SQL twin of `isCallRecord`. */
export const callRecord = `(m.kind IS 'status' AND json_type(m.meta, '$.call.lines') IS 'array')`;

/** The SQL twin of `isCallNoteRow`. Most lines have no meta, and are spared the JSON functions. */
const callNote = `(m.meta <> '{}' AND COALESCE(CASE WHEN json_type(m.meta, '$.call') IS 'object' THEN NOT ${callRecord}
  ELSE m.kind IS 'status' AND json_type(m.meta, '$.status.details.callId') IS 'text' END, 0))`;

/** Counts as unread for everybody but its author. */
export const noticedLine = `(m.silent = 0 AND m.state <> 'streaming' AND NOT ${callNote})`;

/**
 * Of each chat the newest unread lines are counted, no more: the count is made again at every new line, also in rooms
 * that their reader never opens.
 */
export const maxUnread = 1000;

/** May stand in the chat list as the chat's last line. */
export const shownLine = `((m.silent = 0 AND NOT ${callNote}) OR ${callRecord})`;

/** What a person reports as done was ticked off by the owner, unless a colleague had the task. */
const tickedByOwner = `(m.meta ->> '$.status.details.verification' IS 'reported_by_human'
  AND substr(COALESCE(t.assignee_id, ''), 1, 4) <> 'per_')`;

/** Silent, yet news for the owner: a task they gave is done. */
export const taskDoneForOwner = `(m.kind = 'status' AND m.task_id IS NOT NULL
  AND m.meta ->> '$.status.type' IS 'task_done' AND EXISTS (
    SELECT 1 FROM tasks t WHERE t.id = m.task_id AND NOT ${tickedByOwner} AND (COALESCE(NULLIF(t.assigned_by, ''), t.created_by) = 'human'
      OR EXISTS (SELECT 1 FROM json_each(t.ledger, '$.givers') WHERE value = 'human'))))`;
