import { jsonObject, orNull } from '../../../../../../common/columns.ts';
import type { JsonObject } from '../../../../../../common/json.ts';
import { trimmed } from '../../../../../../common/json.ts';
import type { Database } from '../../../../database.ts';
import type { OldTask } from './old-task.ts';

/** Gives each person's to-do its one time and length, and wakes the snoozed ones: their time now does that. */
export function planTodos(db: Database, tasks: OldTask[]): void {
  const rings = ringTimes(db);
  const slots = calendarSlots(db);
  for (const task of tasks) {
    if (task.assignee_kind !== 'human') continue;
    const snooze = snoozeOf(task);
    if (snooze) db.run("UPDATE tasks SET status = 'open', waiting_on = NULL WHERE id = ?", [task.id]);
    const slot = slots.get(task.id);
    const at = timeOf(snooze?.until) ?? task.due_at ?? rings.get(task.id) ?? slot?.start ?? windowStart(task.window);
    const minutes = task.estimate_min ?? slot?.minutes;
    db.run('UPDATE tasks SET "at" = ?, minutes = round(?) WHERE id = ?', [orNull(at), orNull(minutes), task.id]);
  }
}

function snoozeOf(task: OldTask): JsonObject | undefined {
  const waiting = jsonObject<JsonObject>(task.waiting_on);
  if (task.status !== 'waiting' || waiting?.on !== 'outside') return undefined;
  const snoozed = typeof waiting.until === 'number' || waiting.why === 'Snoozed' || waiting.why === 'Repeats';
  return snoozed ? waiting : undefined;
}

function ringTimes(db: Database): Map<string, number> {
  const timers = db.all<{ task_id: string; next_at: number | null; spec: string }>(
    `SELECT task_id, next_at, spec FROM schedules
     WHERE kind = 'timer' AND active = 1 AND task_id IS NOT NULL ORDER BY created_at`,
  );
  const rings = new Map<string, number>();
  for (const timer of timers) {
    const at = timer.next_at ?? timeOf(jsonObject<JsonObject>(timer.spec)?.at);
    if (at !== undefined) rings.set(timer.task_id, at);
  }
  return rings;
}

function calendarSlots(db: Database): Map<string, { start: number; minutes: number }> {
  const slots = db.all<{ task_id: string; start: number; minutes: number }>(
    `SELECT task_id, start_at AS start, max(1, round((end_at - start_at) / 60000.0)) AS minutes
     FROM calendar_events WHERE task_id IS NOT NULL ORDER BY updated_at, id`,
  );
  return new Map(slots.map((slot) => [slot.task_id, slot]));
}

/** In this computer's time zone. */
function windowStart(column: string | null): number | undefined {
  const window = jsonObject<JsonObject>(column);
  const date = trimmed(window?.date);
  if (!/^\d{4}-\d\d-\d\d$/.test(date)) return undefined;
  const time = /^\d\d?:\d\d$/.exec(trimmed(window?.notBefore))?.[0] ?? '09:00';
  return timeOf(new Date(`${date}T${time.padStart(5, '0')}`).getTime());
}

function timeOf(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isFinite(value) ? Math.round(value) : undefined;
}
