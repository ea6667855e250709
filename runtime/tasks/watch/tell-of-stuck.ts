import { setFields } from '../../../common/columns.ts';
import { humanId, isHumanId } from '../../../common/ids.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { Task } from '../../../common/records/task.ts';
import { checklistOf } from '../../../common/tasks/steps.ts';
import { assigneeOf, giversOf, isOpenTask, stuckAfterMs, waitsOnMember } from '../../../common/tasks/task-state.ts';
import { brief, capitalized, countOf, cutText } from '../../../common/text/cut-text.ts';
import { presentTexts } from '../../../common/text/present-texts.ts';
import { dayMs, hourMs } from '../../../common/time/durations.ts';
import { dayAndTime } from '../../../common/time/format-time.ts';
import { inTimeWindow, usualNight } from '../../../common/time/time-window.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { personZone } from '../../storage/person-zone.ts';
import { settingsOf } from '../../sync/kinds/settings/settings-kind.ts';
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
/** An agent that has stopped leaves work behind that comes due hour after hour. */
const noticeEveryMs = 23 * hourMs;
const noticeKey = ['tasks', 'stuck-notice'] as const;

/**
 * Tells of agents' work that stands still, each time once: the holder's manager, and later the next one. Where nobody is above
 * the holder, whoever gave it the work hears, as late as the second manager would, unless the holder has planned to go on.
 * People hear once a day, of all at once.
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
  const idle = idleWork(services.db, now, now - stuckAfterMs.managerTold);
  const { at: toldAt, named } = lastNotice(services, idle);
  // A person hears of it as of something that waits for them, which rings at any hour.
  const isTimeFor = (personId: string) => {
    const { notifications, profile } = settingsOf(services, personId);
    const isNight = inTimeWindow(now, profile.timezone, notifications.quietHours ?? usualNight);
    return !isNight && Math.abs(now - (toldAt[personId] ?? 0)) >= noticeEveryMs;
  };
  const known = new Map<string, boolean>();
  const isTime = ({ id }: IdleWork) => {
    const giver = giverOf(services, services.tasks.require(id));
    if (!known.has(giver)) known.set(giver, isTimeFor(giver));
    return known.get(giver) === true;
  };
  const isToTell = (work: IdleWork) => {
    const managers = managersOf.get(work.ownerId);
    const due = levelDue(work, now);
    if (!managers || work.level >= due) return false;
    return managers.length > 0 || (due === 2 && !work.comesUp && (named.has(work.id) || isTime(work)));
  };
  const stuck = idle.filter((work) => isToTell(work) && !services.tasks.isRunning(work.id));
  return services.db.tx(() => {
    const forPeople: TasksByPerson = new Map();
    const tellLater = (personId: string, task: Task) => {
      // They have been asked already.
      if (named.has(task.id) || waitsOnMember(task, personId)) return false;
      forPeople.set(personId, [...(forPeople.get(personId) ?? []), task]);
      return true;
    };
    let told = 0;
    for (const work of stuck.slice(0, maxTasksPerPass)) {
      const managers = managersOf.get(work.ownerId) ?? [];
      const tell = () => services.db.tx(() => tellOfTask(services, work, managers, now, tellLater));
      told += guarded(services.log, 'stuck escalation failed for a task', tell, { taskId: work.id }) ?? 0;
    }
    // Also of the work whose turn to be marked comes in the next passes.
    const left = stuck.slice(maxTasksPerPass).filter(({ ownerId }) => managersOf.get(ownerId)?.length === 0);
    for (const { id } of left) {
      const task = services.tasks.require(id);
      const giver = giverOf(services, task);
      if (isHumanId(giver) && tellLater(giver, task)) named.add(id);
    }
    const toldNow = Object.fromEntries([...forPeople.keys()].map((personId) => [personId, now]));
    const notice: LastNotice = { at: { ...toldAt, ...toldNow }, ids: [...named] };
    services.kv.set(...noticeKey, notice, now);
    for (const [personId, tasks] of forPeople) tellPerson(services, personId, tasks);
    return told;
  });
}

interface LastNotice {
  /** For each person. */
  at: Record<string, number>;
  /** The work that it named, and that has yet to be marked so. */
  ids: string[];
}

function lastNotice({ kv }: Services, idle: IdleWork[]): { at: LastNotice['at']; named: Set<string> } {
  const { at, ids } = kv.get<LastNotice>(...noticeKey) ?? { at: {}, ids: [] };
  const all = new Set(ids);
  return { at, named: new Set(idle.flatMap(({ id, level }) => (level < 2 && all.has(id) ? id : []))) };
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
  tellLater: (personId: string, task: Task) => boolean,
): number {
  const { id: taskId, since } = work;
  const level = levelDue(work, now);
  const stored = services.tasks.require(taskId);
  const before =
    work.level > 0 ? (stored.ledger.escalated?.to ?? managers.slice(0, work.level).map(({ id }) => id)) : [];
  const [first] = managers;
  const above = first ? managers.slice(0, level).map(({ id }) => id) : [giverOf(services, stored)];
  // Since the last time, others may stand above the holder.
  const untold = above.filter((id) => !before.includes(id));
  const escalated = { since, level, to: [...before, ...untold] };
  const task = services.tasks.mutate(taskId, ({ ledger }) => setFields(ledger, { escalated }));
  services.tasks.emit(task);
  const tell = (id: string) => {
    if (isHumanId(id)) return tellLater(id, task);
    const boss = id === first?.id ? 'reports to me' : `reports to ${first?.name}, who reports to me`;
    const note = stuckNote(services, task, since, now, first ? boss : 'has it from me');
    const key = `stuck:${taskId}:${id === first?.id ? 1 : 2}`;
    wakeOrNotify(services, id, { reason: 'task', taskId, key, note, wokenBy: wordsOfTasks(task) });
    return true;
  };
  return untold.filter(tell).length;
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
    `Next step: ${nextStep(services, task)}`,
    `${owner} ${whose}; I help it move – ask, unblock, re-plan, give it to someone else or drop it with a reason – without asking the person for a hand.`,
  ].join('\n');
}

function nextStep(services: Services, { id, ledger, status, waitingOn, notes }: Task): string {
  const short = (text = '') => brief(text, 160);
  const why = status === 'waiting' && short(waitingOn?.why);
  const step = checklistOf(ledger).find(({ done }) => !done);
  const todo = services.tasks.repo.children(id).find((child) => isOpenTask(child) && !child.private);
  const next = todo && `${titleAndId(todo, 120)}, which ${memberDisplayName(services, assigneeOf(todo))} has`;
  return short(step?.text) || (why && `waiting – ${why}`) || next || short(notes) || 'none written down';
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
    const body = `${capitalized(memberDisplayName(services, assigneeOf(task)))} has it. Ask how it goes, or give it to somebody else.`;
    wakeOrNotify(services, personId, { kind: 'blocker', title: `Stands still: ${title}`, body, taskId: task.id });
  }
}
