import { setFields } from '../../../../common/columns.ts';
import type { Task, WaitingOn } from '../../../../common/records/task.ts';
import { assigneeOf } from '../../../../common/tasks/task-state.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { nextMorning } from '../../../../common/time/next-morning.ts';
import { guarded } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import { personZone } from '../../../storage/person-zone.ts';
import { byPeople } from '../../../turns/input/words-of.ts';
import { nextFollowUpAfter, waitsToCheck } from '../../store/watched-work.ts';
import { takeUpParked } from '../../work/giving/archived-owner.ts';
import { releaseStuckWait } from '../../work/structure/release-dependents.ts';
import { titleAndId } from '../../work/texts.ts';
import { wakeOrNotify } from '../../work/wake-or-notify.ts';
import { watchesHere } from '../watches-here.ts';

/** Tells each owner, once, of the waits whose time has come. Gives the time at which to look again. */
export function followUpWaits(services: Services): number | undefined {
  const now = services.clock.now();
  const byOwner = new Map<string, Task[]>();
  for (const taskId of waitsToCheck(services.db, now)) {
    const task = guarded(services.log, 'could not check a task wait', () => dueWait(services, taskId, now), { taskId });
    if (task) byOwner.set(assigneeOf(task), [...(byOwner.get(assigneeOf(task)) ?? []), task]);
  }
  const undelivered = [...byOwner].filter(
    ([owner, due]) =>
      !guarded(services.log, 'could not deliver a task follow-up', () => followUp(services, owner, due, now), {
        owner,
      }),
  );
  const next = nextFollowUpAfter(services.db, now);
  return undelivered.length > 0 ? Math.min(now + minuteMs, next ?? now + minuteMs) : next;
}

/** Releases a wait whose reason is gone and gives an open-ended one its time; gives the task when its time has come. */
function dueWait(services: Services, taskId: string, now: number): Task | undefined {
  const task = services.tasks.repo.get(taskId);
  const wait = task?.status === 'waiting' ? task.waitingOn : undefined;
  if (!task || !wait || !watchesHere(services, task)) return undefined;
  if (releaseStuckWait(services, task) || takeUpParked(services, task) || wait.followedUp) return undefined;
  if (leftName(services, wait)) return task;
  if (wait.until === undefined) {
    if (wait.on === 'outside') addToWait(services, taskId, { until: nextMorning(now, personZone(services)) });
    return undefined;
  }
  const owner = assigneeOf(task);
  return wait.until <= now && owner && services.agents.get(owner)?.archivedAt === undefined ? task : undefined;
}

function followUp(services: Services, owner: string, due: Task[], now: number): true {
  services.db.tx(() => {
    for (const { id } of due) addToWait(services, id, { followedUp: true });
    if (due[0]?.assigneeKind === 'agent') {
      for (const { key, wokenBy, tasks } of byPeople(due)) {
        const about = { taskId: onlyId(tasks), note: followUpNote(services, tasks), wokenBy };
        wakeOrNotify(services, owner, { ...about, reason: 'schedule', key: `wait-follow-up:${now}:${key}` });
      }
    } else {
      const body = cutText(followUpNote(services, due), 240);
      wakeOrNotify(services, owner, { kind: 'todo', title: 'Task follow-up', body, taskId: onlyId(due) });
    }
  });
  return true;
}

function followUpNote(services: Services, due: readonly Task[]): string {
  const listed = due.map((task) => {
    const left = leftName(services, task.waitingOn);
    return `${titleAndId(task, 80)}: ${cutText(task.waitingOn?.why ?? '', 100)}${left && ` (${left} has left)`}`;
  });
  return `Follow up on ${listed.join('; ')}`;
}

function onlyId(tasks: readonly Task[]): string | undefined {
  return tasks.length === 1 ? tasks[0]?.id : undefined;
}

/** The name of the awaited one who is no longer there; empty while nobody has left. */
function leftName({ agents, people }: Services, wait: WaitingOn | undefined): string {
  const who = wait?.on === 'who' ? (wait.who ?? '') : '';
  const agent = agents.get(who);
  if (agent?.archivedAt !== undefined) return agent.name;
  const person = people.repo.get(who);
  return person?.status === 'revoked' ? person.name : '';
}

function addToWait({ tasks }: Services, taskId: string, fields: Partial<WaitingOn>): void {
  tasks.emit(tasks.mutate(taskId, ({ waitingOn }) => waitingOn && setFields(waitingOn, fields)));
}
