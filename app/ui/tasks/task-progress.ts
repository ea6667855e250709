import type { Task } from '../../../common/records/task.ts';
import { planSteps } from '../../../common/tasks/steps.ts';
import { countOf } from '../../../common/text/cut-text.ts';

/** "2 of 5 parts done", without those that were dropped, and for a task without parts the steps of its own list. */
export function taskProgress({ ledger }: Task, parts: readonly Task[]): { text: string; percent: number } {
  const [word, ends] =
    parts.length > 0
      ? ['part', parts.flatMap(({ status }) => (status === 'dropped' ? [] : status === 'done'))]
      : ['step', planSteps(ledger.plan ?? []).map(({ done }) => done)];
  const done = ends.filter(Boolean).length;
  if (ends.length === 0) return { text: parts.length > 0 ? 'All parts dropped' : 'No parts yet', percent: 0 };
  return { text: `${done} of ${countOf(ends.length, word)} done`, percent: Math.round((100 * done) / ends.length) };
}

/** "☑ 2/5", and the first open item; nothing without a checklist. */
export function checklistProgress({ ledger }: Task): { text: string; next?: string } | undefined {
  const items = planSteps(ledger.plan ?? []);
  const open = items.filter(({ done }) => !done);
  return items.length > 0
    ? { text: `☑ ${items.length - open.length}/${items.length}`, next: open[0]?.text }
    : undefined;
}
