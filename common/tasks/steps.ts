// A task's steps stand twice in its ledger: as plan texts, which anybody may edit, and as checklist items.
import { eachField } from '../columns.ts';
import { OstrelError } from '../errors.ts';
import type { ChecklistItem, TaskLedger } from '../records/task-ledger.ts';

export const maxSteps = 20;

/** An `owner` or `taskId` that is absent stays as it was; an empty one is removed. */
export type StepInput = Pick<ChecklistItem, 'text'> & Partial<ChecklistItem>;

export function planSteps(plan: readonly string[]): StepInput[] {
  return plan.map((line) => {
    const text = line.trim();
    return { text: text.replace(/^(✓\s*|☐ )/, ''), done: text.startsWith('✓') };
  });
}

/** The new steps, each with the id, owner and task of the present step that has its id, or else its text. */
function normalizeSteps(steps: readonly StepInput[], present: readonly ChecklistItem[]): ChecklistItem[] {
  const unmatched = new Set(present);
  const usedIds = new Set(present.map(({ id }) => id));
  return written(steps).map((step) => {
    const text = step.text.trim();
    const match =
      [...unmatched].find(({ id }) => id === step.id) ??
      [...unmatched].find((item) => item.text.trim().toLowerCase() === text.toLowerCase());
    if (match) unmatched.delete(match);
    const id = match?.id ?? (step.id && !usedIds.has(step.id) ? step.id : nextFreeId(usedIds));
    usedIds.add(id);
    const kept = (key: 'owner' | 'taskId') => (key in step ? step[key] : match?.[key]) || undefined;
    return eachField({ id, text, done: step.done === true, owner: kept('owner'), taskId: kept('taskId') });
  });
}

/** Where plan and checklist differ, the plan was edited and wins. */
export function checklistOf({ plan = [], checklist = [] }: TaskLedger): ChecklistItem[] {
  const agree = checklist.length === plan.length && checklist.every((item, index) => planText(item) === plan[index]);
  return agree ? structuredClone(checklist) : normalizeSteps(planSteps(plan), checklist);
}

/** Merges the steps into the ledger, in place. */
export function storeSteps(ledger: TaskLedger, steps: readonly StepInput[]): void {
  const items = normalizeSteps(steps, checklistOf(ledger));
  ledger.plan = items.map(planText);
  if (items.length > 0) ledger.checklist = items;
  else delete ledger.checklist;
}

/** With one item ticked or not, as the person saw it. What others have made of the list meanwhile stays. */
export function withTick(
  ledger: TaskLedger,
  { id, text, done }: Pick<ChecklistItem, 'id' | 'text' | 'done'>,
): StepInput[] {
  const items = checklistOf(ledger);
  const item = items.find((one) => one.id === id && one.text === text);
  if (!item) throw new OstrelError('conflict', `"${text}" is no longer in the checklist, or was changed.`);
  item.done = done;
  return items;
}

function written(steps: readonly StepInput[]): StepInput[] {
  return steps.filter(({ text }) => text.trim()).slice(0, maxSteps);
}

function planText({ text, done }: ChecklistItem): string {
  if (done) return `✓ ${text}`;
  return /^(✓|☐ )/.test(text) ? `☐ ${text}` : text;
}

function nextFreeId(usedIds: ReadonlySet<string>): string {
  const numbers = [...usedIds].map((id) => Number(/^p(\d{1,15})$/.exec(id)?.[1] ?? 0));
  return `p${Math.max(0, ...numbers) + 1}`;
}

/** Of one typed task. */
export const maxQuickText = 8000;
/** Of a list that is typed or pasted, one task a line. */
export const maxTaskLines = 50_000;
