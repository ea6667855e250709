import { setFields } from '../../../common/columns.ts';
import { humanId, isHumanId } from '../../../common/ids.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { Task } from '../../../common/records/task.ts';
import { checklistOf } from '../../../common/tasks/steps.ts';
import { assigneeOf, giversOf, stuckAfterMs, waitsOnMember } from '../../../common/tasks/task-state.ts';
import { brief, countOf, cutText } from '../../../common/text/cut-text.ts';
import { presentTexts } from '../../../common/text/present-texts.ts';
import { dayMs } from '../../../common/time/durations.ts';
import { dayAndTime } from '../../../common/time/format-time.ts';
import { inTimeWindow, usualNight } from '../../../common/time/time-window.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { personZone } from '../../storage/person-zone.ts';
import { isWorkStopped } from '../../sync/moves/home-pcs.ts';
import { wordsOfTasks } from '../../turns/input/words-of.ts';
import { isHumanMemberId, isLiveAgentId } from '../../visibility/member-ids.ts';
import { memberDisplayName } from '../../visibility/member-names.ts';
import { colleagueCanSeeTask } from '../../visibility/readable-tasks.ts';
import { type IdleWork, idleWork } from '../store/watched-work.ts';
import { titleAndId } from '../work/texts.ts';
import { wakeOrNotify } from '../work/wake-or-notify.ts';

/** After a holiday all work is stuck at once. The rest follows in the next passes. */
const maxTasksPerPass = 200;
const maxNamed = 5;

/**
 * Tells of agents' work that stands still, each time once: the holder's manager, and later the next one. Where nobody is above
 * the holder, whoever gave it the work hears, as late as the second manager would, unless the holder has planned to go on.
 * Gives the number of those told.
 */
export function tellOfStuck(services: Services): number {
  const now = services.clock.now();
  const managersOf = new Map(
    services.agents
      .list()
      .filter(({ id }) => looksAfter(services, id, now))
      .map(({ id }) => [id, services.agents.managers(id)]),
  );
  const { quietHours = usualNight } = services.settings.get().notifications;
  // A person hears of it as of something that waits for them, which rings at any hour.
  const isNight = inTimeWindow(now, personZone(services), quietHours);
  const isToTell = (work: IdleWork) => {
    const managers = managersOf.get(work.ownerId);
    const due = levelDue(work, now);
    return managers && work.level < due && (managers.length > 0 || (due === 2 && !work.comesUp && !isNight));
  };
  const stuck = idleWork(services.db, now, now - stuckAfterMs.managerTold)
    .filter((work) => isToTell(work) && !services.tasks.isRunning(work.id))
    .slice(0, maxTasksPerPass);
  const forPeople: TasksByPerson = new Map();
  return services.db.tx(() => {
    let told = 0;
    for (const work of stuck) {
      const managers = managersOf.get(work.ownerId) ?? [];
      const tell = () => services.db.tx(() => tellOfTask(services, work, managers, now, forPeople));
      told += guarded(services.log, 'stuck escalation failed for a task', tell, { taskId: work.id }) ?? 0;
    }
    for (const [personId, tasks] of forPeople) tellPerson(services, personId, tasks);
    return told;
  });
}

/** Each PC looks after its own agents. Those of one that has been away for a day and that no other took over, the leading one. */
function looksAfter({ pcs }: Services, agentId: string, now: number): boolean {
  const pcId = pcs.agentElsewhere(agentId);
  if (pcId === undefined) return true;
  const pc = pcs.store.get(pcId);
  if (!pc || pc.status === 'online' || isWorkStopped(pc) || !pcs.keepsCompanyDuties()) return false;
  return now - (pc.lastSeenAt ?? now) >= stuckAfterMs.managerTold;
}

type TasksByPerson = Map<string, Task[]>;

function levelDue({ since }: IdleWork, now: number): 1 | 2 {
  return now - since >= stuckAfterMs.nextManagerTold ? 2 : 1;
}

function tellOfTask(
  services: Services,
  work: IdleWork,
  managers: Agent[],
  now: number,
  forPeople: TasksByPerson,
): number {
  const { id: taskId, since } = work;
  const escalated = { since, level: levelDue(work, now) };
  const task = services.tasks.mutate(taskId, ({ ledger }) => setFields(ledger, { escalated }));
  const wake = (agentId: string, level: number, whose: string) => {
    const note = stuckNote(services, task, since, now, whose);
    const wokenBy = wordsOfTasks(task);
    wakeOrNotify(services, agentId, { reason: 'task', taskId, key: `stuck:${taskId}:${level}`, note, wokenBy });
  };
  const [first] = managers;
  const untold = managers.slice(work.level, escalated.level);
  for (const manager of untold) {
    if (manager === first) wake(manager.id, 1, 'reports to me');
    else wake(manager.id, 2, `reports to ${first?.name}, who reports to me`);
  }
  services.tasks.emit(task);
  if (first) return untold.length;
  const giver = giverOf(services, task);
  if (!isHumanId(giver)) wake(giver, 2, 'has it from me');
  // They have been asked already.
  else if (waitsOnMember(task, giver)) return 0;
  else forPeople.set(giver, [...(forPeople.get(giver) ?? []), task]);
  return 1;
}

/** The last one who gave it, is still there and may still see it; else the owner. */
function giverOf(services: Services, task: Task): string {
  const sees = (id: string) => id === humanId || colleagueCanSeeTask(services.db, id, task);
  const mayHear = (id: string) => isLiveAgentId(services, id) || (isHumanMemberId(services, id) && sees(id));
  return [...giversOf(task), task.createdBy].find((id) => id !== assigneeOf(task) && mayHear(id)) ?? humanId;
}

/** What an agent reads about stuck work, and how its holder stands to the reader. */
function stuckNote(services: Services, task: Task, since: number, now: number, whose: string): string {
  const owner = memberDisplayName(services, assigneeOf(task));
  const days = countOf(Math.floor((now - since) / dayMs), 'day');
  const work = `${task.kind === 'quest' ? 'Quest' : 'To-do'} ${titleAndId(task, 120)}`;
  return [
    `Stuck for ${days}: ${work}, owner ${owner}, nothing moved since ${dayAndTime(since, personZone(services), now)}.`,
    `Next step: ${nextStep(task)}`,
    `${owner} ${whose}; I help it move – ask, unblock, re-plan, give it to someone else or drop it with a reason – without asking the person for a hand.`,
  ].join('\n');
}

function nextStep({ ledger, status, waitingOn, notes }: Task): string {
  const short = (text = '') => brief(text, 160);
  const why = status === 'waiting' && short(waitingOn?.why);
  const step = checklistOf(ledger).find(({ done }) => !done);
  return short(step?.text) || (why && `waiting – ${why}`) || short(notes) || 'none written down';
}

/** All at once: an agent that has stopped leaves much work behind. A quest stands for its to-dos. */
function tellPerson(services: Services, personId: string, tasks: Task[]): void {
  const [task, ...others] = tasks.filter(({ parentId }) => !tasks.some(({ id }) => id === parentId));
  if (!task) return;
  const title = cutText(task.title, 80);
  if (others.length > 0) {
    const titles = [title, ...others.slice(0, maxNamed - 1).map((other) => cutText(other.title, 80))];
    const more = others.length + 1 - titles.length;
    const body = presentTexts([...titles, more > 0 && `${more} more`]).join(' · ');
    wakeOrNotify(services, personId, {
      kind: 'blocker',
      title: `${others.length + 1} tasks stand still`,
      body,
      route: '#/tasks',
    });
  } else {
    const body = `${memberDisplayName(services, assigneeOf(task))} has it. Ask how it goes, or give it to somebody else.`;
    wakeOrNotify(services, personId, { kind: 'blocker', title: `Stands still: ${title}`, body, taskId: task.id });
  }
}
