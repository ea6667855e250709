import { setFields, toJson } from '../../../../common/columns.ts';
import { humanId } from '../../../../common/ids.ts';
import type { Task, TaskView } from '../../../../common/records/task.ts';
import type { TaskLedger } from '../../../../common/records/task-ledger.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { broughtChange } from '../../../org/delivery/brakes/turn-news.ts';
import type { Services } from '../../../services.ts';
import { isLiveAgentId } from '../../../visibility/member-ids.ts';
import { wakeOrNotify } from '../wake-or-notify.ts';
import type { WorkTarget } from './work-target.ts';

const maxPasses = 12;

/** The count with this pass in it. "round": agents hand the task round, each waking the next, and nobody works on it. */
export function passesWith(services: Services, task: Task, to: WorkTarget, by: string): TaskLedger['passes'] | 'round' {
  if (to.kind === 'human' || !isLiveAgentId(services, by)) return undefined;
  const now = services.clock.now();
  const { count, since } = task.ledger.passes ?? { count: 0, since: now };
  if (count < maxPasses) return { count: count + 1, since };
  return wasWorkedOn(services, task, since) ? { count: 1, since: now } : 'round';
}

function wasWorkedOn(services: Services, { id, conversationId = '', ledger }: Task, since: number): boolean {
  // A line in the task's chat may be all that an agent was woken for, and the runs of parts name no task.
  const sql = `WITH own AS (SELECT id FROM runs WHERE task_id = :id AND started_at >= :since
      UNION SELECT id FROM runs WHERE agent_id IN (SELECT value FROM json_each(:givers)) AND started_at >= :since
        AND task_id IS NULL AND conversation_id IN (:id, :conversationId))
    SELECT id FROM own UNION SELECT r.id FROM own JOIN split_groups g ON g.parent_run_id = own.id
      JOIN splits s ON s.group_id = g.id JOIN runs r ON r.split_id = s.id`;
  const runs = services.db.all<{ id: string }>(sql, { id, conversationId, since, givers: toJson(ledger.givers ?? []) });
  return runs.some((run) => broughtChange(services, run.id));
}

/** The task stays where it is until the person has said how it goes on. */
export function endRound(services: Services, task: Task): TaskView {
  const why = `Agents handed it on ${maxPasses} times, and meanwhile no file was changed and no step finished. It goes on once you say how.`;
  return services.tasks.emit(parkForPerson(services, task, why, ({ ledger }) => delete ledger.passes));
}

export function parkForPerson(services: Services, task: Task, why: string, change: (draft: Task) => void): Task {
  const parked = services.tasks.mutate(task.id, (draft, now) => {
    setFields(draft, { status: 'waiting', waitingOn: { on: 'who', who: humanId, why, since: now } });
    change(draft);
  });
  wakeOrNotify(services, humanId, { kind: 'blocker', title: cutText(task.title, 80), body: why, taskId: task.id });
  return parked;
}
