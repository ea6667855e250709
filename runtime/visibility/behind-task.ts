import type { Task } from '../../common/records/task.ts';
import { isColleague } from './colleague-ids.ts';

type Worded = Pick<Task, 'assignedBy' | 'createdBy' | 'ledger' | 'waitingOn'>;

/** The colleagues whose words a task holds: who gave it, and for whom agents made it, passed it on or let it wait. */
export function behindTask({ assignedBy, createdBy, ledger, waitingOn }: Worded): string[] {
  const behind = [...(ledger.behind ?? []), ...(waitingOn?.behind ?? [])];
  const giver = assignedBy ?? createdBy;
  return [...new Set([...(giver === ledger.partner ? [] : [giver]), ...behind])].filter(isColleague);
}
