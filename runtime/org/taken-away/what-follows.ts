import { isDirectChat } from '../../../common/chats/direct-pair.ts';
import { humanId, isPersonId, systemId } from '../../../common/ids.ts';
import type { Schedule } from '../../../common/records/schedule.ts';
import type { Task } from '../../../common/records/task.ts';
import { isOnceSpec } from '../../../common/schedules/schedule-spec.ts';
import { appAnchor } from '../../../common/tasks/app-anchor.ts';
import { assigneeOf, giversOf, isClosedStatus, isOpenTask, openStatuses } from '../../../common/tasks/task-state.ts';
import { countOf, cutText } from '../../../common/text/cut-text.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { handOnReminders } from '../../tasks/schedules/hand-on-reminders.ts';
import { tellHolder } from '../../tasks/work/announcements/tell-holder.ts';
import { handOverLater } from '../../tasks/work/giving/archived-owner.ts';
import { releaseDependents } from '../../tasks/work/structure/release-dependents.ts';
import { wakeOrNotify } from '../../tasks/work/wake-or-notify.ts';
import { isPersonWaiting } from '../../turns/answer/answer-rule.ts';
import { wakeIds } from '../../turns/dispatch/claim-work.ts';
import { chatTitleOf } from '../../visibility/chat-title-of.ts';
import { memberDisplayName } from '../../visibility/member-names.ts';
import type { AgentWork } from '../../work-stop/agent-work.ts';
import { detachReminders, detachTasks } from '../chats/stores/chat-dependents.ts';
import { unansweredLines } from '../delivery/redelivery.ts';
import { isForWhoeverMinds } from '../delivery/routing/place-unaddressed.ts';
import { returnWorkOf } from '../people/return-work.ts';
import {
  endParts,
  endRings,
  endWakes,
  endWakesOfChat,
  endWakesOfTask,
  pauseParts,
  stopTurns,
  stopTurnsOfTask,
  stopUnreadTurns,
} from './end-work.ts';
import { hasReaders, isOnlyFor } from './only-theirs.ts';

/** All that can be taken away while something else needs it. `by`: the agent or person who does it. */
export interface TakenAway {
  chat: { chatId: string; spaceId?: string; by?: string };
  agentsPlace: { chatId: string; agentId: string; by?: string };
  personsPlace: { chatId: string; personId: string };
  /** It was archived. */
  agent: { agentId: string; by?: string };
  /** It was paused. */
  agentsWork: { agentId: string };
  colleague: { personId: string };
  task: { task: Task; by: string };
}

/** Each PC has these for itself. */
const own = [
  'turns',
  /** Of turns that were split. */
  'parts',
  /** For which an agent was woken though they name nobody. */
  'openLines',
  'wakes',
  /** With which agents call a person. */
  'rings',
] as const;

/** The PCs have these in common: the one where something was taken away sees to them, and no other. */
const shared = [
  /** An agent's reminders and routines. */
  'reminders',
  'plannedLines',
  /** Questions and permissions that wait for a person. */
  'asks',
  'tasks',
  /** What somebody has given others to do. */
  'orders',
] as const;

type Needing = (typeof own)[number] | (typeof shared)[number];

/** The kinds of agents' work that end with their turns, or look themselves whether the agent is still there. */
type SeesItself = 'steps' | 'commands' | 'guests' | 'calls' | 'companion' | 'schedules' | 'moves';
({}) satisfies Record<Exclude<AgentWork, Needing | SeesItself>, 'what becomes of it'>;

/** What becomes of it where nothing has to be done. */
type Fate =
  | 'goes on'
  /** Until that comes back. */
  | 'waits'
  /** Once it is due, it is seen what is gone, and done without. */
  | 'does without'
  /** It is gone as well, or another entry sees to it. */
  | 'went along';

type Follow<What> =
  | Fate
  | ((services: Services, what: What) => void)
  /** It says how many it took in hand. */
  | ((services: Services, what: What) => number);

const whatFollows: { readonly [Kind in keyof TakenAway]: Readonly<Record<Needing, Follow<TakenAway[Kind]>>> } = {
  chat: {
    turns: stopTurns,
    parts: endParts,
    openLines: 'went along',
    wakes: endWakesOfChat,
    rings: 'went along',
    reminders: keepReminders,
    plannedLines: endPlannedLines,
    asks: 'went along',
    tasks: keepTasks,
    orders: 'goes on',
  },
  agentsPlace: {
    turns: stopTurns,
    parts: endParts,
    openLines: passOnLines,
    wakes: endWakes,
    rings: endRings,
    reminders: 'does without',
    plannedLines: endRepeatedLines,
    asks: 'does without',
    tasks: 'goes on',
    orders: 'goes on',
  },
  personsPlace: {
    turns: stopUnreadTurns,
    parts: 'went along',
    openLines: 'goes on',
    wakes: 'goes on',
    rings: 'goes on',
    reminders: endUnread,
    plannedLines: 'went along',
    asks: 'goes on',
    tasks: 'goes on',
    orders: 'goes on',
  },
  agent: {
    turns: stopTurns,
    parts: endParts,
    openLines: passOnLines,
    wakes: 'waits',
    rings: endRings,
    reminders: handOnReminders,
    plannedLines: 'waits',
    asks: 'waits',
    tasks: handOverLater,
    orders: 'goes on',
  },
  agentsWork: {
    turns: 'goes on',
    parts: pauseParts,
    openLines: passOnLines,
    wakes: 'waits',
    rings: 'goes on',
    reminders: 'waits',
    plannedLines: 'does without',
    asks: 'waits',
    tasks: 'waits',
    orders: 'goes on',
  },
  colleague: {
    turns: 'went along',
    parts: 'went along',
    openLines: 'went along',
    wakes: 'went along',
    rings: 'went along',
    reminders: endUnread,
    plannedLines: 'went along',
    asks: 'went along',
    tasks: returnWorkOf,
    orders: tellHolders,
  },
  task: {
    turns: stopTurnsOfTask,
    parts: 'went along',
    openLines: 'went along',
    wakes: endWakesOfTask,
    rings: 'goes on',
    reminders: endRemindersOfTask,
    plannedLines: 'went along',
    asks: 'went along',
    tasks: releaseWork,
    orders: (services, { task, by }) => isOpenTask(task) && tellHolder(services, task, by),
  },
};

type Counts = Partial<Record<Needing, number>>;

/** On every PC: where it was taken away, and where the others hear of that. */
export function seeToOwn<Kind extends keyof TakenAway>(services: Services, kind: Kind, what: TakenAway[Kind]): Counts {
  return seeTo(services, own, kind, what);
}

/** Only where it was taken away: whatever came from elsewhere was seen to there. */
export function seeToShared<Kind extends keyof TakenAway>(
  services: Services,
  kind: Kind,
  what: TakenAway[Kind],
): Counts {
  return seeTo(services, shared, kind, what);
}

/** One that fails undoes neither the others nor what was taken away. */
function seeTo<Kind extends keyof TakenAway>(
  services: Services,
  needing: readonly Needing[],
  kind: Kind,
  what: TakenAway[Kind],
): Counts {
  const { db, log } = services;
  // Else a kill in between would leave what nobody sees to any more.
  if (!db.inTransaction) throw new Error('What follows belongs into the transaction that takes something away.');
  const counts: Counts = {};
  for (const need of needing) {
    const follow: Follow<TakenAway[Kind]> = whatFollows[kind][need];
    if (typeof follow === 'string') continue;
    const message = 'what needed something that was taken away was not seen to';
    const count = guarded(log, message, () => db.tx(() => follow(services, what)), { kind, need });
    if (typeof count === 'number') counts[need] = count;
  }
  return counts;
}

/** They live on without their chat. */
function keepTasks(services: Services, { chatId, spaceId }: { chatId: string; spaceId?: string }): void {
  const { db, clock, log, bus } = services;
  const kept = detachTasks(db, chatId, spaceId, clock.now()).flatMap((taskId) => services.tasks.get(taskId) ?? []);
  for (const task of kept) {
    if (isLostQuestion(task)) guarded(log, 'question of a removed chat not ended', () => endQuestion(services, task));
    else db.afterCommit(() => bus.emit('task.upserted', task));
  }
}

/** A mini-app to-do cannot be answered without its line. */
function isLostQuestion({ assigneeKind, status, widget }: Task): boolean {
  return assigneeKind === 'human' && !isClosedStatus(status) && appAnchor(widget) !== undefined;
}

function endQuestion({ tasks }: Services, { id }: Task): void {
  tasks.finish(id, { status: 'dropped', summary: 'Its chat was deleted', quiet: true }, systemId);
}

/** They come without it. */
function keepReminders(services: Services, { chatId }: { chatId: string }): void {
  const { db, scheduler, chats } = services;
  const chat = chats.require(chatId);
  const name = isDirectChat(chat) ? '' : chat.title.trim() || chatTitleOf(services, chatId, humanId);
  const ids = detachReminders(db, chatId, name);
  db.afterCommit(() => {
    for (const id of ids) scheduler.emit(id);
  });
}

/** What waited behind it. Its room goes with it. */
function releaseWork(services: Services, { task }: { task: Task }): void {
  releaseDependents(services, task, 'removed');
  if (services.chats.get(task.id)) services.chats.remove(task.id);
}

function endPlannedLines({ scheduler }: Services, { chatId }: { chatId: string }): void {
  const lines = scheduler.list({ conversationId: chatId }).filter(({ kind }) => kind === 'message');
  for (const { id } of lines) scheduler.remove(id);
}

/** Of a single line, the agent is told at its time that it was not sent. */
function endRepeatedLines({ scheduler }: Services, { chatId, agentId }: { chatId: string; agentId: string }): void {
  const own = scheduler.list({ conversationId: chatId, ownerId: agentId });
  for (const { id, kind, spec } of own) if (kind === 'message' && !isOnceSpec(spec)) scheduler.remove(id);
}

function endRemindersOfTask({ scheduler }: Services, { task }: { task: Task }): void {
  for (const { id } of scheduler.list({ taskId: task.id })) scheduler.remove(id);
}

/** What agents do again and again, or once, for somebody who has left, and that nobody else has ordered or reads. */
function endUnread(services: Services, { personId, chatId }: { personId: string; chatId?: string }): void {
  const { scheduler, tasks, agents, people, notifications } = services;
  const isUnread = ({ conversationId, taskId }: Schedule) =>
    !(conversationId && hasReaders(services, conversationId)) && !(taskId && tasks.repo.get(taskId));
  const ended = scheduler
    .list({ conversationId: chatId, active: true })
    .filter((schedule) => isOnlyFor(services, personId, schedule.payload.behind) && isUnread(schedule));
  for (const { id, title, ownerId } of ended) {
    scheduler.update(id, { active: false });
    const name = agents.get(ownerId)?.name ?? 'An agent';
    const body = `${name} did this for ${people.nameOf(personId) ?? 'a colleague'} alone, who no longer reads it.`;
    notifications.notify(
      { person: humanId },
      { kind: 'done', title: `Ended: ${title}`, body, route: '#/settings/scheduled' },
    );
  }
}

/** What somebody who is gone had given colleagues to do: nobody waits for it any more, and they would do it unheard. */
function tellHolders(services: Services, { personId }: { personId: string }): void {
  const given = services.tasks.repo
    .list({ assigneeKind: 'human', status: openStatuses, includeSteps: true })
    .filter((task) => giversOf(task).includes(personId));
  const name = memberDisplayName(services, personId);
  const owner = services.people.ownerName();
  for (const holder of new Set(given.map(assigneeOf))) {
    const tasks = given.filter((task) => assigneeOf(task) === holder);
    const [task, another] = tasks;
    if (!task || !isPersonId(holder) || holder === personId) continue;
    const what = another ? countOf(tasks.length, 'task') : cutText(task.title, 80);
    const place = another ? { route: '#/tasks' } : { taskId: task.id };
    const body = `Ask ${owner} whether it is still needed.`;
    wakeOrNotify(services, holder, {
      kind: 'todo',
      title: `${name}, who gave you this, has left: ${what}`,
      body,
      ...place,
    });
  }
}

/** An agent that will not answer was woken for lines that name nobody: they go to whoever else can. */
function passOnLines(services: Services, { agentId, chatId }: { agentId: string; chatId?: string }): void {
  const { wakes, delivery, db, log } = services;
  const open = wakes
    .waiting([agentId])
    .filter((wake) => wake.conversationId === (chatId ?? wake.conversationId) && isForWhoeverMinds(wake.note))
    // Something was said to the agent itself, too.
    .filter((wake) => !isPersonWaiting(services, agentId, [wake]));
  if (open.length === 0) return;
  wakes.done(wakeIds(open));
  const chatIds = open.map(({ conversationId }) => conversationId);
  const placeAnew = () => {
    const lines = unansweredLines(services).filter(({ conversationId }) => chatIds.includes(conversationId));
    for (const line of lines) delivery.deliver(line, false);
  };
  // A start looks for them, too.
  db.afterCommit(() => guarded(log, 'lines to nobody in particular were not passed on', placeAnew, { agentId }));
}
