// Conditions on one row of `messages`, named `m`: the SQL twins of the functions in `common/chats/line-news.ts` and
// `call-lines.ts`. A change to one of them goes into both, or `same-as-pc.test.ts` fails.
import { lineKinds } from '../../../common/records/message.ts';

/** `isWords`. */
export const wordsLine = Object.entries(lineKinds)
  .flatMap(([kind, { isWords }]) => (isWords ? [] : `m.kind <> '${kind}'`))
  .join(' AND ');

/** `isCallRecord`. */
export const callRecord = `(m.kind IS 'status' AND json_type(m.meta, '$.call.lines') IS 'array')`;

/** `isCallNoteRow`. Most lines have no meta, and are spared the JSON functions. */
const callNote = `(m.meta <> '{}' AND COALESCE(CASE WHEN json_type(m.meta, '$.call') IS 'object' THEN NOT ${callRecord}
  ELSE m.kind IS 'status' AND json_type(m.meta, '$.status.details.callId') IS 'text' END, 0))`;

/** `isNoticed`. */
export const noticedLine = `(m.silent = 0 AND m.state <> 'streaming' AND NOT ${callNote})`;

/** `showsInPreview`. */
export const shownLine = `((m.silent = 0 AND NOT ${callNote}) OR ${callRecord})`;

/** What a person reports as done was ticked off by the owner, unless a colleague had the task. */
const tickedByOwner = `(m.meta ->> '$.status.details.verification' IS 'reported_by_human'
  AND substr(COALESCE(t.assignee_id, ''), 1, 4) <> 'per_')`;

/** `isTaskDoneForOwner`. */
export const taskDoneForOwner = `(m.kind = 'status' AND m.task_id IS NOT NULL
  AND m.meta ->> '$.status.type' IS 'task_done' AND EXISTS (
    SELECT 1 FROM tasks t WHERE t.id = m.task_id AND NOT ${tickedByOwner} AND (COALESCE(NULLIF(t.assigned_by, ''), t.created_by) = 'human'
      OR EXISTS (SELECT 1 FROM json_each(t.ledger, '$.givers') WHERE value = 'human'))))`;

/**
 * Whether the member of that row of `members` has still to read the line. People may have read lines on one PC that stand
 * behind others on the next, where they have not.
 */
export const unreadBy = (reader: string) => `(m.seq > ${reader}.read_seq
  AND (${reader}.read_ahead IS NULL OR NOT in_spans(m.seq, ${reader}.read_ahead)))`;
