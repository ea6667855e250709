// The record of a task's recent changes, and taking one back.
import { canonicalJson } from '../canonical-json.ts';
import { setFields } from '../columns.ts';
import { OstrelError } from '../errors.ts';
import { systemId } from '../ids.ts';
import { asObject } from '../json.ts';
import { isRequest } from '../records/is-request.ts';
import { isForGood } from '../records/security-request.ts';
import type { Task, TaskResult, WaitingOn } from '../records/task.ts';
import {
  type TaskChange,
  type TrackedValues,
  textMarks,
  trackedEntries,
  trackedFields,
} from '../records/task-ledger.ts';
import { dayMs } from '../time/durations.ts';
import { addFact } from './facts.ts';

export const undoableMs = dayMs;
const maxChanges = 10;
/** Of one change, as JSON. They go along with the task to every page. */
const maxChars = 8000;

/** Writes into `task`. A change of untracked fields alone leaves no record. */
export function recordChange(task: Task, before: Task, by: string, kind: TaskChange['kind'], now: number): void {
  const [was, is] = [trackedOf(before), trackedOf(task)];
  const names = trackedNames.filter((name) => !same(was[name], is[name]));
  // Steps that follow a task of their own are nobody's change.
  const isChange = names.some((name) => !isMark(name) && (by !== systemId || !isEntry(name)));
  if (!isChange) return;
  const valuesOf = (values: TrackedValues) => Object.fromEntries(names.map((name) => [name, values[name]]));
  const values = { before: valuesOf(was), after: valuesOf(is) };
  if (kind === 'update' && JSON.stringify(values).length > maxChars) recordFinalChange(task, by, now);
  else addChange(task, { at: now, by, kind, ...structuredClone(values) });
}

/** For a change that no undo takes back. */
export function recordFinalChange(task: Task, by: string, now: number): void {
  addChange(task, { at: now, by, kind: 'update', before: {}, after: {}, isFinal: true });
}

function addChange(task: Task, change: Omit<TaskChange, 'id'>): void {
  const changes = [...recentChanges(task, change.at), { id: changeId(change.at), ...change }];
  // Who had the task, and how it ended, is asked longer than what it said.
  const spare = changes.findIndex(({ kind }) => kind === 'update');
  task.ledger.changes = changes.length > maxChanges ? changes.toSpliced(Math.max(spare, 0), 1) : changes;
}

const trackedNames = [...trackedFields, ...trackedEntries, ...textMarks];
type TrackedName = (typeof trackedNames)[number];

function isEntry(name: TrackedName): name is (typeof trackedEntries)[number] {
  return trackedEntries.some((entry) => entry === name);
}

function isMark(name: TrackedName): name is (typeof textMarks)[number] {
  return textMarks.some((mark) => mark === name);
}

function trackedOf(task: Task): Required<TrackedValues> {
  const values = trackedNames.map((name) => [
    name,
    (isEntry(name) || isMark(name) ? task.ledger[name] : task[name]) ?? null,
  ]);
  return Object.fromEntries(values);
}

/** The change with that id, or without an id the newest, while it can still be undone. With `by`, only of theirs. */
export function changeToUndo(task: Task, now: number, { id, by }: ChangeRef = {}): TaskChange | undefined {
  if (hasRun(task)) return undefined;
  const change = lastOf(recentChanges(task, now), { id, by });
  return change?.isFinal ? undefined : change;
}

type ChangeRef = Partial<Pick<TaskChange, 'id' | 'by'>>;

/** When the newest change was made that still stands as it was made; 0 when there is none. With `by`, the newest of theirs. */
export function lastStandingChange(task: Task, by?: string): number {
  if (hasRun(task)) return 0;
  const change = lastOf(task.ledger.changes ?? [], { by });
  return change && !change.isFinal && !changedSince(task, change) ? change.at : 0;
}

/**
 * Whether an undo has something to take back. A colleague (`by`) takes back only what they did, and the company tells what that
 * was; on a PC of theirs, what it has yet to hear of stands with the task.
 */
export function canUndo(task: Task, now: number, by?: string): boolean {
  const at = Math.max(lastStandingChange(task, by), by === undefined ? 0 : (task.ledger.undoable ?? 0));
  return now - at < undoableMs;
}

/** A step that the person allowed once, or declined: only what an "Always" has opened can be taken back. */
function hasRun(task: Task): boolean {
  return isRequest(task) && !isForGood(asObject(task.result?.answer).choice);
}

function lastOf(changes: readonly TaskChange[], { id, by }: ChangeRef): TaskChange | undefined {
  return changes.findLast(
    (change) => change.undone === undefined && change.id === (id ?? change.id) && change.by === (by ?? change.by),
  );
}

function changedSince(task: Task, change: TaskChange): keyof TrackedValues | undefined {
  return trackedNames.find((name) => !isMark(name) && name in change.after && !stillHolds(task, name, change.after));
}

/** Writes into `task`, and leaves no record of its own: an undo cannot be undone. */
export function applyUndo(task: Task, change: TaskChange, by: string, byName: string, now: number): void {
  const field = changedSince(task, change);
  if (field) {
    const message = 'The task changed after that. Undo the later change first, or change it by hand.';
    throw new OstrelError('conflict', message, { details: { taskId: task.id, field } });
  }
  for (const name of trackedNames) {
    const record = isEntry(name) || isMark(name) ? task.ledger : task;
    if (name in change.before) setFields(record, { [name]: structuredClone(change.before[name]) ?? undefined });
  }
  addFact(task.ledger, `Undone by ${byName}: ${undoWords(change)}.`);
  task.ledger.changes = task.ledger.changes?.map((entry) =>
    entry.id === change.id ? { ...entry, undone: now, undoneBy: by } : entry,
  );
  task.ledger.movedAt = now;
}

/** What the runtime writes into a result or a wait by itself is no later change: nobody could undo it first. */
function stillHolds(task: Task, field: TrackedName, recorded: TrackedValues): boolean {
  if (field === 'result' && task.result && recorded.result) {
    return same(asClaimed(task.result), asClaimed(recorded.result));
  }
  if (field === 'waitingOn' && task.waitingOn && recorded.waitingOn) {
    return same(asSet(task.waitingOn, recorded.waitingOn), recorded.waitingOn);
  }
  return same(trackedOf(task)[field], recorded[field]);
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
  if ('notes' in after) return 'its notes were changed';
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
