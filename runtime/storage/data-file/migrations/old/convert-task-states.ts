import { jsonObject, toJson } from '../../../../../common/columns.ts';
import { humanId } from '../../../../../common/ids.ts';
import type { JsonObject } from '../../../../../common/json.ts';
import type { Database } from '../../../database.ts';

interface OldTask {
  id: string;
  status: string;
  assignee_kind: string;
  waiting_on: string | null;
  updated_at: number;
}

/** Leaves four states: open, waiting (with a record of what for), done and dropped. */
export function convertTaskStates(db: Database): void {
  const tasks = db.all<OldTask>(
    `SELECT id, status, assignee_kind, waiting_on, updated_at FROM tasks
     WHERE status IN ('working', 'needs_you', 'blocked', 'cancelled') OR waiting_on IS NOT NULL`,
  );
  for (const task of tasks) {
    const waiting = waitingOf(task);
    db.run('UPDATE tasks SET status = ?, waiting_on = ? WHERE id = ?', [
      waiting ? 'waiting' : statusWithoutWaiting(task.status),
      waiting ? toJson(waiting) : null,
      task.id,
    ]);
  }
}

function statusWithoutWaiting(status: string): string {
  if (status === 'cancelled' || status === 'dropped') return 'dropped';
  return status === 'done' ? 'done' : 'open';
}

/** Nothing when the task does not wait. */
function waitingOf({ status, assignee_kind, waiting_on, updated_at: since }: OldTask): JsonObject | undefined {
  const old = jsonObject<JsonObject>(waiting_on);
  const needsYou = status === 'needs_you' && assignee_kind !== 'human';
  const record = old ? convertRecord(old, since) : { on: 'outside', why: needsYou ? 'Needs you' : 'Waiting', since };
  const paused = status === 'open' && record.why === 'Paused by you';
  if (paused || (needsYou && record.on !== 'who')) return { ...record, on: 'who', who: record.who ?? humanId };
  return needsYou || status === 'waiting' || status === 'blocked' ? record : undefined;
}

function convertRecord(old: JsonObject, updatedAt: number): JsonObject {
  if (old.on) return old;
  return {
    ...awaited(old),
    why: old.reason ?? 'Waiting',
    since: old.since ?? updatedAt,
    until: old.until ?? undefined,
  };
}

function awaited({ kind, id, ids }: JsonObject): JsonObject {
  if (kind === 'human') return { on: 'who', who: id || humanId };
  if (kind === 'agent') return { on: 'who', who: id || undefined };
  if (kind === 'task') return { on: 'task', ids: [...new Set([ids, id].flat().filter(Boolean))] };
  return { on: 'outside' };
}
