import { humanId, isHumanId } from '../../../common/ids.ts';
import type { Run } from '../../../common/records/run.ts';
import type { Task, TaskView } from '../../../common/records/task.ts';
import { assigneeOf, isClosedStatus, isOpenTask } from '../../../common/tasks/task-state.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import { dayMs, minuteMs } from '../../../common/time/durations.ts';
import { addDays, localDate, localInstant } from '../../../common/time/local-time.ts';
import type { Timers } from '../../../common/time/timers.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import { atOnce, inTurns, type Turns } from '../../../machine/in-turns.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import { questSteps } from '../../org/agent-texts/tasks/quest-steps.ts';
import { taskFocusLines } from '../../org/agent-texts/tasks/task-focus-lines.ts';
import { othersBehind } from '../../org/agent-texts/tasks/task-words.ts';
import { broughtNews } from '../../org/delivery/brakes/turn-news.ts';
import type { Services } from '../../services.ts';
import { personZone } from '../../storage/person-zone.ts';
import { byPeople } from '../../turns/input/words-of.ts';
import { TurnReader } from '../../turns/reader/turn-reader.ts';
import { memberDisplayName } from '../../visibility/member-names.ts';
import { DueTimer } from '../due-timer.ts';
import { giveUpWork } from '../work/failed-work.ts';
import { wakeOrNotify } from '../work/wake-or-notify.ts';

const morningMinutes = 7 * 60;
const maxListed = 50;
const ns = 'tasks';
const runsLookedAt = 50;

/**
 * Once a day, from 07:00 on, wakes each agent that has work for which it set no reminder. What it has been told of rests
 * until something new comes of it, somebody else changes it or its day comes: each look is paid for.
 */
export class MorningPass {
  readonly #timer: DueTimer;
  #dueAt = 0;
  #unsubscribe?: () => void;
  #isStopped = false;

  constructor(
    private readonly services: Services,
    timers: Timers,
  ) {
    this.#timer = new DueTimer(
      timers,
      () => services.clock.now(),
      () => this.#look(),
    );
  }

  start(): void {
    this.#isStopped = false;
    this.arm();
    this.#unsubscribe = this.services.host.onPower((event) => {
      if (event !== 'resume' && event !== 'unlock') return;
      this.#timer.stop();
      this.arm();
    });
  }

  stop(): void {
    this.#isStopped = true;
    this.#timer.stop();
    this.#unsubscribe?.();
  }

  /** Gives the number of agents woken. */
  run(now = this.services.clock.now()): number {
    return atOnce(this.#wakeAll(now));
  }

  /** Agent by agent: to read the work of all takes long. */
  *#wakeAll(now: number): Turns<number> {
    const { services } = this;
    const zone = personZone(services);
    const today = localDate(now, zone);
    if (now < localInstant(today, morningMinutes, zone)) return 0;
    // What an agent that is coming in was told elsewhere is on its way, too.
    const here = this.#agentsOwed(today).filter((agentId) => !services.sync.moves.holdsTurns(agentId));
    let woken = 0;
    for (const agentId of here) {
      if (this.#isStopped) break;
      // First, so that a failure below is not repeated all day.
      services.kv.set(ns, markKey(agentId), today, now);
      const read = () => morningNotes(services, agentId, today, zone);
      const notes = guarded(services.log, 'morning pass: tasks not read', read, { agentId }) ?? [];
      for (const { note, key, wokenBy, taskId } of notes) {
        const coalesceKey = key ? `morning:${key}` : 'morning';
        services.wakes.wake({ agentId, reason: 'schedule', coalesceKey, dueAt: now, note, wokenBy, taskId });
      }
      if (notes.length > 0) woken++;
      yield;
    }
    return woken;
  }

  arm(): void {
    const now = this.services.clock.now();
    const zone = personZone(this.services);
    const today = localDate(now, zone);
    const morning = localInstant(today, morningMinutes, zone);
    if (now < morning) this.#dueAt = morning;
    else if (this.#agentsOwed(today).length > 0) this.#dueAt = now + minuteMs;
    else this.#dueAt = localInstant(addDays(today, 1), morningMinutes, zone);
    this.#timer.arm(this.#dueAt);
  }

  /** The timer also fires early, and an agent hired since the morning waits for the next one. */
  #look(): void {
    if (this.services.clock.now() < this.#dueAt) this.#timer.arm(this.#dueAt);
    else {
      const run = () => inTurns(this.#wakeAll(this.services.clock.now()));
      void guardedAsync(this.services.log, 'morning pass failed', run).then(() => this.#isStopped || this.arm());
    }
  }

  /** The agents of this PC that have not had today's pass. */
  #agentsOwed(today: string): string[] {
    const { services } = this;
    const list = () =>
      services.agents
        .list()
        .filter(({ id }) => services.kv.get(ns, markKey(id)) !== today && !services.pcs.agentElsewhere(id));
    return guarded(services.log, 'morning pass failed', list)?.map(({ id }) => id) ?? [];
  }
}

/** The day of the agent's last pass and what it was told, where they are kept. */
export function morningMarks(agentId: string) {
  return { morning: [ns, markKey(agentId)], told: [ns, toldKey(agentId)] } as const;
}

function markKey(agentId: string): string {
  return `morning:${agentId}`;
}

/** One for the owner's work, and one for that of each of those who gave some: their turns have other rights. */
function morningNotes(services: Services, agentId: string, today: string, zone: string) {
  const midnight = localInstant(today, 0, zone);
  const told = new Set(services.kv.get<string[]>(ns, toldKey(agentId)));
  const states: string[] = [];
  const turns = turnsThatGotOn(services, agentId, midnight - dayMs);
  const isNews = (task: TaskView) => {
    const tonight = localInstant(addDays(today, 1), 0, zone);
    const now = [...statesOf(task, agentId, tonight), ...newsOf(task, turns)];
    states.push(...now);
    if (now.some((state) => !told.has(state))) return true;
    if (waitsForPeople(task, agentId)) return false;
    const stuck = `stuck ${task.id}`;
    if (!told.has(stuck) && !hasTried(task, agentId, midnight - dayMs)) return false;
    states.push(stuck);
    if (!told.has(stuck)) tellStuck(services, task, agentId);
    return false;
  };
  const section = (reader: TurnReader, head: string, unplanned: Task[]) => {
    const older = reader
      .tasks(services.tasks.views(unplanned.filter(({ createdAt }) => createdAt < midnight)))
      .filter(isNews);
    const lines = older.slice(0, maxListed).flatMap((task) => ['', ...taskFocusLines(services, task, reader, zone)]);
    if (older.length > maxListed) lines.push('', `… and ${older.length - maxListed} more (tasks.list).`);
    return lines.length > 0 ? [[head, ...lines].join('\n')] : [];
  };
  const quests = services.tasks.repo.questsWithoutNote(agentId);
  const todos = services.tasks.repo.todosWithoutNote(agentId);
  const isApart = (step: Task, quest: Task) => isOpenTask(step) && othersBehind(step, quest).length > 0;
  const apart = services.tasks
    .views(quests)
    .flatMap((quest) => questSteps(quest, agentId).mine.filter((step) => isApart(step, quest)));
  const unplanned = [...quests, ...todos, ...apart];
  const open = { taskId: undefined, reader: new TurnReader(services, agentId, undefined) };
  // What was told to a model at home alone is brought up there, each in a turn of its own.
  const isHome = ({ ledger }: Task) => ledger.toldAtHome !== undefined;
  const groups = [
    ...byPeople(unplanned.filter((task) => !isHome(task))).map((group) => ({ ...group, ...open })),
    ...unplanned.filter(isHome).flatMap((task) => {
      const home = { taskId: task.id, reader: TurnReader.atHome(services, agentId) };
      return byPeople([task]).map((group) => ({ ...group, ...home, key: `${group.key}:${task.id}` }));
    }),
  ];
  const notes = groups.map(({ key, wokenBy, tasks, taskId, reader }) => {
    const isTheirs = (task: Task) => tasks.includes(task);
    const note = [
      ...section(reader, 'These quests of mine have no next note:', quests.filter(isTheirs)),
      ...section(reader, 'These to-dos of mine have no quest and no next note:', todos.filter(isTheirs)),
      ...section(
        reader,
        'These to-dos of mine, which others put into a quest, have no next note:',
        apart.filter(isTheirs),
      ),
    ].join('\n\n');
    return { note, key, wokenBy, taskId };
  });
  services.kv.set(ns, toldKey(agentId), states, services.clock.now());
  return notes.filter(({ note }) => note);
}

function toldKey(agentId: string): string {
  return `morning-told:${agentId}`;
}

// Whether work that an agent took up the last morning is worth another one.

/** Others than before once anything has happened that may let the work go on. What the agent itself has noted is nothing of that kind. */
function statesOf({ steps, ...task }: TaskView, agentId: string, tonight: number): string[] {
  const facts = [task, ...steps].map(({ id, status, at = Infinity, createdBy, ledger, files }) => {
    const ticked = ledger.checklist?.flatMap((point) => (point.done ? point.id : []));
    const isKnown = id === task.id || createdBy !== agentId || isClosedStatus(status);
    return isKnown && { id, isDone: isClosedStatus(status), isDue: at < tonight, ticked, files };
  });
  const byOthers = [task, ...steps].flatMap((one) => [
    ...(noterOf(one) === agentId ? [] : [[one.id, one.notes]]),
    ...(one.ledger.changes ?? []).flatMap((change) => (change.by === agentId ? [] : [change.id])),
  ]);
  return [facts.filter(Boolean), ...byOthers].map((state) => sha256Hex(JSON.stringify(state)).slice(0, 16));
}

/** The agent's turns since then that brought anything new. */
function turnsThatGotOn(services: Services, agentId: string, since: number): Run[] {
  const turns = services.runs.listTopLevel(agentId, runsLookedAt);
  return turns.filter(({ id, startedAt = 0 }) => startedAt >= since && broughtNews(services, id));
}

/** Those for this work. One that began with all the open work may have meant any of it. */
function newsOf({ id, steps }: TaskView, turns: readonly Run[]): string[] {
  const ids = [id, ...steps.map((step) => step.id)];
  const isAbout = ({ taskId, conversationId }: Run) => (taskId ? ids.includes(taskId) : !conversationId);
  return turns.filter(isAbout).map((turn) => `turn ${turn.id}`);
}

/** They have been asked, and all else in the quest is done. */
function waitsForPeople({ steps }: TaskView, agentId: string): boolean {
  const holders = steps.filter(isOpenTask).map(assigneeOf);
  return holders.some(isHumanId) && !holders.includes(agentId);
}

function hasTried({ steps, ...task }: TaskView, agentId: string, since: number): boolean {
  return [task, ...steps].some((one) => noterOf(one) === agentId && one.updatedAt >= since);
}

function noterOf({ createdBy, ledger }: Task): string {
  return ledger.notedBy ?? createdBy;
}

/** Else it would lie there, and nobody would know. */
function tellStuck(services: Services, { id: taskId, title }: TaskView, agentId: string): void {
  const name = memberDisplayName(services, agentId);
  const why = `${name} gets no further with this: it was to go on, and nothing came of it.`;
  const body = `${why} It goes on once you say how, or have it tried again.`;
  const [run] = services.runs.listTopLevel(agentId, 1);
  if (run) giveUpWork(services, taskId, { agentId, runId: run.id, why }, humanId);
  wakeOrNotify(services, humanId, { kind: 'blocker', title: cutText(title, 80), body, taskId });
}
