import { dropUndefined, setFields } from '../../../../common/columns.ts';
import type { ParamsOf } from '../../../../common/methods/methods.ts';
import type { Task } from '../../../../common/records/task.ts';
import type { TaskLedger } from '../../../../common/records/task-ledger.ts';
import { addFact, maxFacts } from '../../../../common/tasks/facts.ts';
import { planSteps, type StepInput, storeSteps, withTick } from '../../../../common/tasks/steps.ts';
import { agentOwnerOf, isClosedStatus, waitsOnMember } from '../../../../common/tasks/task-state.ts';
import type { NewWait } from './create-task.ts';

/** What a page sends, and what only the runtime itself says. Null removes a value. */
export interface TaskPatch
  extends Omit<ParamsOf<'tasks.update'>['patch'], 'status'>,
    Pick<Partial<Task>, 'widget'>,
    Pick<TaskLedger, 'facts' | 'doneCount'> {
  checklist?: StepInput[];
  fact?: string;
  /** Work ends through `finish`. */
  status?: 'open' | 'waiting';
  waitingOn?: NewWait;
  /** Some of its words were pasted. */
  pasted?: boolean;
}

// Each of these writes into the task and says whether the work has moved by it.

export function patchFields(task: Task, patch: TaskPatch): boolean {
  const before = { ...task };
  setFields(task, valuesOf(patch));
  // A plain to-do asks for what its title says. A question stands in a line too, and stays as it was asked.
  if (task.widget?.instructions === before.title && !task.messageId)
    task.widget = { ...task.widget, instructions: task.title };
  if (task.at !== undefined) task.at = Math.round(task.at);
  return task.title !== before.title || task.notes !== before.notes || task.doneWhen !== before.doneWhen;
}

type Patchable = { [Name in keyof Task]: undefined extends Task[Name] ? Task[Name] | null : Task[Name] };

/** What the patch says in the task's own fields. The rest is the ledger's and the state's, or takes a look at other tasks. */
function valuesOf(patch: TaskPatch): Partial<Task> {
  const { plan, tick, checklist, facts, fact, doneCount, status, waitingOn, dependsOn, pasted, ...rest } = patch;
  const values: Partial<Patchable> = dropUndefined(rest);
  return Object.fromEntries(Object.entries(values).map(([name, value]) => [name, value ?? undefined]));
}

export function patchLedger({ ledger }: Task, patch: TaskPatch): boolean {
  const steps =
    patch.checklist ?? (patch.plan && planSteps(patch.plan)) ?? (patch.tick && withTick(ledger, patch.tick));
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
