import { OstrelError } from '../../../common/errors.ts';
import { humanId, isOtherHuman } from '../../../common/ids.ts';
import { mailOriginKey, type Origin, originScheduleId } from '../../../common/origin.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { PartNote, SplitFacts } from '../../../common/records/split-facts.ts';
import { guarded } from '../../../machine/log/log.ts';
import { openDirectChat } from '../../org/chats/direct/open-direct-chat.ts';
import { isOrderOver } from '../../org/delivery/call-orders.ts';
import { isQuietLook } from '../../org/delivery/quiet/quiet-lines.ts';
import { besideUnaddressed } from '../../org/delivery/routing/place-unaddressed.ts';
import type { Services } from '../../services.ts';
import { isNewMail } from '../../tasks/wakes/mail-wakes.ts';
import { type ClaimedWake, rulesOfReason, type Wake, type WakeReason } from '../../tasks/wakes/wake.ts';
import { chatTitleOf } from '../../visibility/chat-title-of.ts';
import { colleaguesIn } from '../../visibility/whose-words.ts';
import { isForTasksAlone } from '../check-ins/check-in-note.ts';
import { isCheckIn } from '../check-ins/check-in-wake.ts';
import { openLoops } from '../check-ins/open-loops.ts';
import { hasUnread } from '../input/chat-delta.ts';
import { peopleOfWake } from '../input/speakers.ts';
import { homeOfWork } from '../route/home-of-work.ts';
import { dueReminders, isReminder } from './reminders-first.ts';

/** What one turn is about. */
export interface TurnWork {
  agent: Agent;
  reason: WakeReason;
  wakes: readonly Wake[];
  conversationId?: string;
  taskId?: string;
  origin?: Origin;
  /** A reminder in a chat whose new lines wait for the model that was picked for them: it is given none of these. */
  linesWait?: boolean;
  /** The turn has answered what it began with, and goes on with lines that came in behind that: its wakes are theirs. */
  isBehind?: boolean;
  /** For the turn of a split's part, with what it begins with. */
  split?: SplitFacts;
  notes?: PartNote[];
}

/** The chat that an agent's next turn is for. */
export interface NextChat {
  chatId: string;
  /** A line there has cut off the turn of one, which would begin again before anybody reads that line. */
  beforeReminders?: boolean;
}

/** Work that waits: nobody has taken its wakes yet. */
export interface DueWork extends TurnWork {
  wakes: readonly [Wake, ...Wake[]];
  split?: undefined;
}

/** The turn finishes or releases these wakes. One that has none would begin again without end. */
export interface ClaimedWork extends DueWork {
  wakes: readonly [ClaimedWake, ...ClaimedWake[]];
}

export interface PartWork extends TurnWork {
  wakes: readonly [];
  split: SplitFacts;
}

/**
 * The due wakes about one chat and task: those of a reminder, of `nextChat`, or else the most pressing. They are not
 * claimed yet. `aside`: the subjects that are passed over, but for their reminders.
 */
export function nextWork(
  services: Services,
  agent: Agent,
  { nextChat, aside = [] }: { nextChat?: NextChat; aside?: readonly string[] } = {},
): DueWork | undefined {
  // They are other wakes then, about another chat.
  takeHome(services, dueWakes(services, agent.id));
  const isAside = (wake: Wake) => aside.length > 0 && aside.includes(subjectOfWake(services, wake));
  const waiting = dueWakes(services, agent.id).filter(
    (wake) => !isAside(wake) || (isReminder(wake) && !homeOfWork(services, wake)),
  );
  const spent = waiting.filter((wake) => isSpent(services, wake));
  if (spent.length > 0) services.wakes.done(wakeIds(spent));

  const isNext = ({ conversationId }: Wake) => nextChat !== undefined && conversationId === nextChat.chatId;
  const rank = (wake: Wake) => (isNext(wake) ? -1 : rulesOfReason(wake.reason).priority);
  const ordinary = waiting.filter((wake) => !spent.includes(wake) && !isReminder(wake));
  const reminders = dueReminders(waiting);
  const due = [...reminders, ...ordinary.sort((a, b) => rank(a) - rank(b))];
  const cutsIn = nextChat?.beforeReminders && !reminders.some(isNext) ? ordinary.find(isNext) : undefined;
  const next = cutsIn ?? due[0];
  const first = next && firstOfChat(services, next, due);
  if (!first) return undefined;
  const subject = subjectOfWake(services, first);
  const { reason, conversationId, taskId, origin } = first;
  // Hundreds may wait, and only these can have the same subject, which is slow to tell.
  const isNear = (wake: Wake) => isNewMail(wake) || (wake.taskId === taskId && wake.conversationId === conversationId);
  const others = due.filter((wake) => wake !== first && isNear(wake) && subjectOfWake(services, wake) === subject);
  const inChat = conversationId !== undefined && services.chats.isMember(conversationId, agent.id);
  const about = { conversationId: inChat ? conversationId : undefined, taskId, origin };
  return { agent, reason, wakes: [first, ...others], ...about, linesWait: isAside(first) };
}

/** A reminder whose chat is gone, or that the agent has left, comes in the agent's 1:1 with whoever wanted it. */
function takeHome(services: Services, due: readonly Wake[]): void {
  const { chats, db, wakes } = services;
  const isHomeless = ({ agentId, conversationId }: Wake) =>
    conversationId !== undefined && !chats.isMember(conversationId, agentId);
  for (const wake of due.filter((one) => isReminder(one) && isHomeless(one))) {
    const note = [wake.note, whyHere(services, wake)].filter(Boolean).join('\n\n');
    db.tx(() => {
      wakes.done([wake.id]);
      wakes.wake({ ...wake, note, conversationId: homeOf(services, wake) });
    });
  }
}

function whyHere(services: Services, { agentId, conversationId = '', origin }: Wake): string {
  const { payload } = services.scheduler.get(originScheduleId(origin) ?? '') ?? {};
  // Whose it was, it says itself.
  if (payload?.left) return '';
  const isGone = !services.chats.get(conversationId);
  const title = isGone ? payload?.chatGone : chatTitleOf(services, conversationId, agentId);
  const chat = `the chat${title ? ` "${title}"` : ''} in which I set this`;
  return isGone ? `${chat[0]?.toUpperCase()}${chat.slice(1)} was deleted.` : `I am no longer in ${chat}.`;
}

/** Nothing when they have left the company, or wrote from outside: the agent then decides whom it tells. */
function homeOf(services: Services, { agentId, wokenBy }: Wake): string | undefined {
  const colleagues = colleaguesIn(wokenBy);
  const person = colleagues.length > 0 ? colleagues.find(isOtherHuman) : humanId;
  const open = () => person && openDirectChat(services, agentId, person);
  return guarded(services.log, 'no 1:1 for a reminder', open, { agentId }) || undefined;
}

/** A wake for lines that an earlier turn has taken in, or that are gone; a look at open work of which nothing is left. */
function isSpent(services: Services, wake: Wake): boolean {
  const { agentId, conversationId, note = '' } = wake;
  if (isOrderOver(services, wake)) return true;
  if (isCheckIn(wake) && isForTasksAlone(note)) return openLoops(services, agentId).length === 0;
  return isForLines(wake) && conversationId !== undefined && !hasUnread(services, agentId, conversationId, wake);
}

/** It tells of nothing but lines. */
function isForLines(wake: Wake): boolean {
  const { reason, note } = wake;
  return isQuietLook(wake) || (reason === 'message' && besideUnaddressed(note).length === 0);
}

/** In one chat the owner comes first: they may take back what somebody else has ordered there. */
function firstOfChat(services: Services, first: Wake, due: readonly Wake[]): Wake {
  if (isReminder(first) || !first.conversationId) return first;
  const inChat = due.filter((wake) => wake.conversationId === first.conversationId && !isReminder(wake));
  const isOwners = (wake: Wake) => wake.reason === first.reason && peopleOfWake(services, wake).length === 0;
  return inChat.find(isOwners) ?? first;
}

export function claimWork({ wakes }: Pick<Services, 'wakes'>, work: DueWork): ClaimedWork {
  const claimed = wakes.claim(work.agent.id, wakeIds(work.wakes));
  if (!hasAny(claimed)) throw new OstrelError('internal', 'None of the work that is due could be claimed.');
  return { ...work, wakes: claimed };
}

/** What has come in behind an answer: the running turn was given the lines, and has heard of nothing else. */
export function claimLinesBehind(services: Services, { agent, wakes }: ClaimedWork): ClaimedWake[] {
  const subject = subjectOfWake(services, wakes[0]);
  const isBehind = (wake: Wake) => isForLines(wake) && subjectOfWake(services, wake) === subject;
  return services.wakes.claim(agent.id, wakeIds(dueWakes(services, agent.id).filter(isBehind)));
}

export function hasAny<Item>(items: Item[]): items is [Item, ...Item[]] {
  return items.length > 0;
}

export function dueWakes(services: Services, agentId: string): Wake[] {
  const now = services.clock.now();
  return services.wakes.list(agentId).filter(({ claimedAt, dueAt }) => claimedAt === undefined && dueAt <= now);
}

export function wakeIds(wakes: readonly Wake[]): string[] {
  return wakes.map(({ id }) => id);
}

/**
 * Work that may touch certain mail only never shares a turn, nor does work for different people, or one's order would be
 * done with another's rights; nor does what was told to a model at home alone. Only letters that came within a minute are one matter: else each mail of a flood would cost
 * a turn.
 */
export function subjectOfWake(services: Pick<Services, 'db' | 'chats' | 'tasks' | 'scheduler'>, wake: Wake): string {
  const { conversationId, taskId, origin } = wake;
  if (isNewMail(wake)) return [wake.coalesceKey, wake.dueAt].join('\n');
  const mail = origin?.mailScope && mailOriginKey(origin);
  const people = peopleOfWake(services, wake).join(' ');
  return [conversationId, taskId, mail, people, homeOfWork(services, wake)].join('\n');
}
