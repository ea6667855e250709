import { setFields } from '../../../common/columns.ts';
import type { Agent } from '../../../common/records/agent.ts';
import { dayMs } from '../../../common/time/durations.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { wordsOfTasks } from '../../turns/input/words-of.ts';
import { type IdleWork, idleWork } from '../store/watched-work.ts';
import { wakeOrNotify } from '../work/wake-or-notify.ts';
import { stuckNote } from './stuck-note.ts';

const firstLevelAfterMs = dayMs;
const secondLevelAfterMs = 3 * dayMs;
/** After a holiday all work is stuck at once. The rest follows in the next passes. */
const maxTasksPerPass = 200;

/** Wakes the managers of work that has not moved, each once. Gives the number of wakes. */
export function escalateStuck(services: Services): number {
  const now = services.clock.now();
  const managersOf = new Map(
    services.agents.list().map(({ id }) => [id, services.pcs.agentElsewhere(id) ? [] : services.agents.managers(id)]),
  );
  const stuck = idleWork(services.db, now, now - firstLevelAfterMs)
    .filter((work) => work.level < levelDue(work, now) && managersOf.get(work.ownerId)?.length)
    .filter(({ id }) => !services.tasks.isRunning(id))
    .slice(0, maxTasksPerPass);
  return services.db.tx(() => {
    let woken = 0;
    for (const work of stuck) {
      const report = () => services.db.tx(() => escalate(services, work, managersOf.get(work.ownerId) ?? [], now));
      woken += guarded(services.log, 'stuck escalation failed for a task', report, { taskId: work.id }) ?? 0;
    }
    return woken;
  });
}

function levelDue({ since }: IdleWork, now: number): number {
  return now - since >= secondLevelAfterMs ? 2 : 1;
}

function escalate(services: Services, work: IdleWork, managers: Agent[], now: number): number {
  const { id: taskId, since } = work;
  const escalated = { since, level: levelDue(work, now) };
  const task = services.tasks.mutate(taskId, ({ ledger }) => setFields(ledger, { escalated }));
  const untold = managers.slice(work.level, escalated.level);
  for (const manager of untold) {
    const level = managers.indexOf(manager) + 1;
    const note = stuckNote(services, task, since, now, level === 1 ? undefined : managers[0]);
    const wokenBy = wordsOfTasks(task);
    wakeOrNotify(services, manager.id, { reason: 'task', taskId, key: `stuck:${taskId}:${level}`, note, wokenBy });
  }
  services.tasks.emit(task);
  return untold.length;
}
