import type { Task } from '../../../common/records/task.ts';
import { isOpenTask } from '../../../common/tasks/task-state.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { handOnReminders } from '../../tasks/schedules/hand-on-reminders.ts';
import { tellHolder } from '../../tasks/work/announcements/tell-holder.ts';
import { handOverLater } from '../../tasks/work/giving/archived-owner.ts';
import { returnWorkOf } from '../people/return-work.ts';
import { keepNotes, keepTasks, releaseWork } from './detach-work.ts';
import { endNotesOfTask, endPlannedLines, endRepeatedLines, endUnread } from './end-planned-work.ts';
import {
  endParts,
  endWakes,
  endWakesOfChat,
  endWakesOfTask,
  pauseParts,
  stopTurns,
  stopTurnsOfTask,
  stopUnreadTurns,
} from './end-work.ts';
import { tellHolders } from './left-orders.ts';
import { passOnLines } from './pass-on-lines.ts';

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
] as const;

/** The PCs have these in common: the one where something was taken away sees to them, and no other. */
const shared = [
  /** An agent's reminders and routines. */
  'notes',
  'plannedLines',
  /** Questions and permissions that wait for a person. */
  'asks',
  'tasks',
  /** What somebody has given others to do. */
  'orders',
] as const;

type Needing = (typeof own)[number] | (typeof shared)[number];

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
    notes: keepNotes,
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
    notes: 'does without',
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
    notes: endUnread,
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
    notes: handOnReminders,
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
    notes: 'waits',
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
    notes: endUnread,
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
    notes: endNotesOfTask,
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
