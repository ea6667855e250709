import { dropUndefined, setFields } from '../../../../common/columns.ts';
import type { Task } from '../../../../common/records/task.ts';
import type { TaskLedger } from '../../../../common/records/task-ledger.ts';
import { addFact, maxFacts } from '../../../../common/tasks/facts.ts';
import { planSteps, type StepInput, storeSteps } from '../../../../common/tasks/steps.ts';
import { agentOwnerOf, isClosedStatus, waitsOnMember } from '../../../../common/tasks/task-state.ts';
import type { NewWait } from './new-task.ts';

type Copied = 'title' | 'notes' | 'priority' | 'sort' | 'widget' | 'kind';

/** Null removes a value. */
export interface TaskPatch
  extends Partial<Pick<Task, Copied | 'dependsOn'>>,
    Pick<TaskLedger, 'plan' | 'facts' | 'doneCount'> {
  doneWhen?: string | null;
  at?: number | null;
  minutes?: number | null;
  parentId?: string | null;
  private?: boolean;
  checklist?: StepInput[];
  fact?: string;
  /** Work ends through `finish`. */
  status?: 'open' | 'waiting';
  waitingOn?: NewWait;
}

// Each of these writes into the task and says whether the work has moved by it.

export function patchFields(task: Task, patch: TaskPatch): boolean {
  const { title, notes, priority, sort, widget, kind, at, doneWhen, minutes, parentId } = patch;
  const before = { ...task };
  setFields(task, dropUndefined({ title, notes, priority, sort, widget, kind }));
  if (doneWhen !== undefined) task.doneWhen = doneWhen ?? undefined;
  if (at !== undefined) task.at = at === null ? undefined : Math.round(at);
  if (minutes !== undefined) task.minutes = minutes ?? undefined;
  if (parentId !== undefined) task.parentId = parentId ?? undefined;
  if (patch.private !== undefined) task.private = patch.private || undefined;
  return task.title !== before.title || task.notes !== before.notes || task.doneWhen !== before.doneWhen;
}

export function patchLedger({ ledger }: Task, patch: TaskPatch): boolean {
  const steps = patch.checklist ?? (patch.plan && planSteps(patch.plan));
  const fact = patch.fact?.trim();
  if (steps) storeSteps(ledger, steps);
  if (fact) addFact(ledger, fact);
  if (patch.facts) ledger.facts = patch.facts.slice(-maxFacts);
  if (patch.doneCount !== undefined) ledger.doneCount = patch.doneCount;
  return Boolean(steps || fact);
}

export function patchStatus(task: Task, patch: TaskPatch, by: { id: string; name: string }, now: number): boolean {
  if (patch.status === 'open') return open(task, by.name);
  const old = task.status === 'waiting' ? task.waitingOn : undefined;
  const wait = patch.status === 'waiting' ? (patch.waitingOn ?? old) : old && patch.waitingOn;
  if (!wait) return false;

  const goesOn = old && (patch.status !== 'waiting' || (old.on === wait.on && old.who === wait.who));
  task.status = 'waiting';
  task.waitingOn = dropUndefined({ ...wait, since: goesOn ? old.since : now });
  // Whoever makes an agent's work wait on that agent means that it is the agent's move.
  const owner = agentOwnerOf(task);
  if (owner && owner !== by.id && waitsOnMember(task, owner)) return open(task, by.name);
  return patch.status === 'waiting';
}

/** The old result stays until the next finish. */
function open(task: Task, byName: string): boolean {
  if (task.status === 'open') return false;
  if (isClosedStatus(task.status)) addFact(task.ledger, `Reopened by ${byName}.`);
  setFields(task, { status: 'open', waitingOn: undefined, completedAt: undefined });
  return true;
}
