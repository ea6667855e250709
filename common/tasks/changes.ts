// The record of a task's recent changes, and taking one back.
import { canonicalJson } from '../canonical-json.ts';
import { OstrelError } from '../errors.ts';
import type { Task, TaskResult, WaitingOn } from '../records/task.ts';
import { type TaskChange, type TrackedValues, trackedFields } from '../records/task-ledger.ts';
import { dayMs } from '../time/durations.ts';
import { addFact } from './facts.ts';

const undoableMs = dayMs;
const maxChanges = 10;

/** Writes into `task`. A change of untracked fields alone leaves no record. */
export function recordChange(task: Task, before: Task, by: string, kind: TaskChange['kind'], now: number): void {
  const fields = trackedFields.filter((field) => !same(before[field], task[field]));
  if (fields.length === 0) return;
  const valuesOf = (source: Task) => Object.fromEntries(fields.map((field) => [field, source[field] ?? null]));
  const change = structuredClone({
    id: changeId(now),
    at: now,
    by,
    kind,
    before: valuesOf(before),
    after: valuesOf(task),
  });
  task.ledger.changes = [...recentChanges(task, now), change].slice(-maxChanges);
}

/** The change with that id, or without an id the newest, while it can still be undone. With `by`, only of theirs. */
export function changeToUndo(task: Task, now: number, { id, by }: ChangeRef = {}): TaskChange | undefined {
  return lastOf(recentChanges(task, now), { id, by });
}

type ChangeRef = Partial<Pick<TaskChange, 'id' | 'by'>>;

/** When the newest change was made that still stands as it was made; 0 when there is none. With `by`, the newest of theirs. */
export function lastStandingChange(task: Task, by?: string): number {
  const change = lastOf(task.ledger.changes ?? [], { by });
  return change && !changedSince(task, change) ? change.at : 0;
}

/**
 * Whether an undo has something to take back. A colleague (`by`) takes back only what they did, and the company tells what that
 * was; on a PC of theirs, what it has yet to hear of stands with the task.
 */
export function canUndo(task: Task, now: number, by?: string): boolean {
  const at = Math.max(lastStandingChange(task, by), by === undefined ? 0 : (task.ledger.undoable ?? 0));
  return now - at < undoableMs;
}

function lastOf(changes: readonly TaskChange[], { id, by }: ChangeRef): TaskChange | undefined {
  return changes.findLast(
    (change) => change.undone === undefined && change.id === (id ?? change.id) && change.by === (by ?? change.by),
  );
}

function changedSince(task: Task, change: TaskChange): keyof TrackedValues | undefined {
  return trackedFields.find((name) => name in change.after && !stillHolds(task, name, change.after));
}

/** Writes into `task`, and leaves no record of its own: an undo cannot be undone. */
export function applyUndo(task: Task, change: TaskChange, by: string, byName: string, now: number): void {
  const field = changedSince(task, change);
  if (field) {
    const message = 'The task changed after that. Undo the later change first, or change it by hand.';
    throw new OstrelError('conflict', message, { details: { taskId: task.id, field } });
  }
  for (const name of trackedFields) {
    if (change.before[name] === null) delete task[name];
    else if (name in change.before) Object.assign(task, { [name]: structuredClone(change.before[name]) });
  }
  addFact(task.ledger, `Undone by ${byName}: ${undoWords(change)}.`);
  task.ledger.changes = task.ledger.changes?.map((entry) =>
    entry.id === change.id ? { ...entry, undone: now, undoneBy: by } : entry,
  );
  task.ledger.movedAt = now;
}

/** What the runtime writes into a result or a wait by itself is no later change: nobody could undo it first. */
function stillHolds(task: Task, field: keyof TrackedValues, recorded: TrackedValues): boolean {
  if (field === 'result' && task.result && recorded.result) {
    return same(asClaimed(task.result), asClaimed(recorded.result));
  }
  if (field === 'waitingOn' && task.waitingOn && recorded.waitingOn) {
    return same(asSet(task.waitingOn, recorded.waitingOn), recorded.waitingOn);
  }
  return same(task[field], recorded[field]);
}

function asClaimed({ verification: _, verificationNote: __, ...claim }: TaskResult): object {
  return claim;
}

/** Without the follow-up, its default time on an outside wait, and the striking of tasks that have ended. */
function asSet(wait: WaitingOn, recorded: WaitingOn): WaitingOn {
  const defaultTime = wait.on === 'outside' && recorded.until === undefined;
  const narrowed = wait.ids?.every((id) => recorded.ids?.includes(id));
  return {
    ...wait,
    followedUp: recorded.followedUp,
    until: defaultTime ? undefined : wait.until,
    ids: narrowed ? recorded.ids : wait.ids,
  };
}

function undoWords({ kind, after }: TaskChange): string {
  if (kind === 'finish' && !after.status) return 'it was done for that time';
  if (after.status === 'done' || after.status === 'dropped') return `it was closed as ${after.status}`;
  if (after.status === 'waiting') return 'it was set to waiting';
  if (after.status === 'open') return 'it was opened again';
  if ('at' in after || 'minutes' in after) return 'its time was changed';
  if ('parentId' in after) return 'it was moved to another quest';
  if ('assigneeId' in after || 'assigneeKind' in after) return 'it was given to someone else';
  return 'title' in after ? 'its title was changed' : 'it was changed';
}

function recentChanges(task: Task, now: number): TaskChange[] {
  return (task.ledger.changes ?? []).filter(({ at }) => now - at < undoableMs);
}

function changeId(now: number): string {
  const random = Math.floor(Math.random() * 36 ** 4);
  return `chg_${now.toString(36)}${random.toString(36).padStart(4, '0')}`;
}

function same(a: unknown, b: unknown): boolean {
  return canonicalJson(a ?? null) === canonicalJson(b ?? null);
}
