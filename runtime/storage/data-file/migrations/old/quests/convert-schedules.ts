import { dropUndefined, jsonObject, toJson } from '../../../../../../common/columns.ts';
import { humanId } from '../../../../../../common/ids.ts';
import { isPlainObject, type JsonObject, trimmed } from '../../../../../../common/json.ts';
import { weekMs } from '../../../../../../common/time/durations.ts';
import type { Database } from '../../../../database.ts';
import { routineWhen } from './routine-when.ts';

interface Routine {
  id: string;
  owner_id: string;
  conversation_id: string | null;
  title: string;
  spec: string;
  payload: string;
}

/**
 * Routines become an agent's reminders or the owner's scheduled posts; timers and long-finished schedules go. What somebody
 * has paused is not finished.
 */
export function convertSchedules(db: Database, now: number): void {
  db.run("DELETE FROM schedules WHERE kind = 'routine' AND owner_id = ? AND conversation_id IS NULL", [humanId]);
  for (const routine of db.all<Routine>("SELECT * FROM schedules WHERE kind = 'routine'")) {
    const { kind, payload } = convertRoutine(routine);
    const { pausedBy } = jsonObject<JsonObject>(routine.payload) ?? {};
    const kept = toJson(dropUndefined({ ...payload, pausedBy }));
    db.run('UPDATE schedules SET kind = ?, payload = ? WHERE id = ?', [kind, kept, routine.id]);
  }
  db.run(
    `DELETE FROM schedules WHERE kind = 'timer' OR (active = 0 AND coalesce(last_at, created_at) < ?
       AND (NOT json_valid(payload) OR payload ->> 'pausedBy' IS NULL))`,
    [now - weekMs],
  );
}

function convertRoutine(routine: Routine): { kind: string; payload: JsonObject } {
  const old = jsonObject<JsonObject>(routine.payload) ?? {};
  const template = isPlainObject(old.template) ? old.template : {};
  const title = trimmed(template.title) || routine.title;
  const notes = trimmed(template.notes);
  if (routine.owner_id === humanId) {
    const body = trimmed(old.body) ? old.body : [title, notes].filter(Boolean).join('\n');
    return { kind: 'message', payload: { body } };
  }
  const when = routineWhen(jsonObject<JsonObject>(routine.spec) ?? {});
  const note = [`Every ${when}: ${title}`, notes, trimmed(old.note)].filter(Boolean).join(' – ');
  return { kind: 'reminder', payload: { note } };
}
