import type { Task } from '../../../../common/records/task.ts';
import type { TaskLedger } from '../../../../common/records/task-ledger.ts';
import type { Services } from '../../../services.ts';
import { behindTask } from '../../../visibility/behind-task.ts';
import { agentNow } from '../../../visibility/caller.ts';
import { isOutsider } from '../../../visibility/colleague-ids.ts';
import { hasOwnersSay } from '../../../visibility/partner.ts';

/** Whose a task's words are once somebody hands them on, or makes another task of them. */
export type RepeatedWords = Required<Pick<TaskLedger, 'behind' | 'answers'>> & Pick<TaskLedger, 'toldAtHome' | 'typed'>;

/**
 * The owner makes them their own by giving them, but not when an agent's `ot` acts in their name. What somebody outside the
 * company wants, such as the sender of a mail, they must have read whole: `seenRev` is the revision that was shown to them.
 */
export function repeatedWords(
  services: Pick<Services, 'pcs'>,
  task: Task,
  by: string,
  seenRev?: number,
): RepeatedWords {
  const isRead = seenRev === task.rev || !behindTask(task).some(isOutsider);
  const { toldAtHome, typed, answers = [] } = task.ledger;
  return hasOwnersSay(services, by) && !agentNow() && isRead
    ? { behind: [], answers: [], toldAtHome, typed }
    : { behind: behindTask(task), answers, toldAtHome, typed };
}
