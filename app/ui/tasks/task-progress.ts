import type { Task } from '../../../common/records/task.ts';
import { planSteps } from '../../../common/tasks/steps.ts';
import { countOf } from '../../../common/text/cut-text.ts';

/** "2 of 5 parts" */
export function partsDoneText(parts: readonly Task[]): string {
  return `${parts.filter(({ status }) => status === 'done').length} of ${countOf(parts.length, 'part')}`;
}

/** "☑ 2/5", and the first open item; nothing without a checklist. */
export function checklistProgress({ ledger }: Task): { text: string; next?: string } | undefined {
  const items = planSteps(ledger.plan ?? []);
  const open = items.filter(({ done }) => !done);
  return items.length > 0
    ? { text: `☑ ${items.length - open.length}/${items.length}`, next: open[0]?.text }
    : undefined;
}
