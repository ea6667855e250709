import { mailOriginKey, type Origin } from '../../../common/origin.ts';
import type { Agent } from '../../../common/records/agent.ts';
import { isOrderOver } from '../../org/delivery/call-orders.ts';
import { unaddressedLineNote } from '../../org/delivery/routing/place-unaddressed.ts';
import type { Services } from '../../services.ts';
import type { PartNote, SplitFacts } from '../../splits/split-facts.ts';
import { reasonPriority, type Wake, type WakeReason } from '../../tasks/wakes/wake.ts';
import { colleaguesIn, nobodysWords } from '../../visibility/whose-words.ts';
import { hasUnread } from '../input/chat-delta.ts';
import { dueReminders, isReminder } from './reminders-first.ts';

/** What one turn is about. */
export interface TurnWork {
  agent: Agent;
  reason: WakeReason;
  /** Once they are claimed, the turn finishes or releases them. */
  wakes: Wake[];
  conversationId?: string;
  taskId?: string;
  origin?: Origin;
  /** A reminder in a chat whose new lines wait for the model that was picked for them: it is given none of these. */
  linesWait?: boolean;
  /** For the turn of a split's part, with what it begins with. */
  split?: SplitFacts;
  notes?: PartNote[];
}

/**
 * The due wakes about one chat and task: those of a reminder, of `nextChatId`, or else the most pressing. They are not
 * claimed yet. `aside`: the subjects that are passed over, but for their reminders.
 */
export function nextWork(
  services: Services,
  agent: Agent,
  { nextChatId, aside = [] }: { nextChatId?: string; aside?: readonly string[] } = {},
): TurnWork | undefined {
  const isAside = (wake: Wake) => aside.includes(subjectOf(wake));
  const waiting = dueWakes(services, agent.id).filter((wake) => !isAside(wake) || isReminder(wake));
  const spent = waiting.filter((wake) => isSpent(services, wake));
  if (spent.length > 0) services.wakes.done(idsOf(spent));

  const rank = (wake: Wake) => (nextChatId && wake.conversationId === nextChatId ? -1 : reasonPriority(wake.reason));
  const others = waiting.filter((wake) => !spent.includes(wake) && !isReminder(wake));
  const due = [...dueReminders(waiting), ...others.sort((a, b) => rank(a) - rank(b))];
  const [first] = due;
  if (!first) return undefined;
  const wakes = due.filter((wake) => subjectOf(wake) === subjectOf(first));
  const { reason, conversationId, taskId, origin } = first;
  const inChat = conversationId !== undefined && services.chats.isMember(conversationId, agent.id);
  const about = { conversationId: inChat ? conversationId : undefined, taskId, origin };
  return { agent, reason, wakes, ...about, linesWait: isAside(first) };
}

/** Claims the wakes of that work; the agent's others keep waiting. */
export function claimWork(services: Services, work: TurnWork): TurnWork {
  const claimed = services.wakes.claim(work.agent.id);
  const isOwn = (wake: Wake) => work.wakes.some((own) => subjectOf(own) === subjectOf(wake));
  const wakes = claimed.filter((wake) => isOwn(wake) && (!work.linesWait || isReminder(wake)));
  services.wakes.release(idsOf(claimed.filter((wake) => !wakes.includes(wake))), undefined, true);
  return { ...work, wakes };
}

export function dueWakes(services: Services, agentId: string): Wake[] {
  const now = services.clock.now();
  return services.wakes.list(agentId).filter(({ claimedAt, dueAt }) => claimedAt === undefined && dueAt <= now);
}

export function idsOf(wakes: readonly Wake[]): string[] {
  return wakes.map(({ id }) => id);
}

/**
 * Work that may touch certain mail only never shares a turn. All new mail of a mailbox does: else each mail of a flood
 * would cost a turn.
 */
export function subjectOf(about: Wake | TurnWork): string {
  const { conversationId, taskId, origin } = about;
  const wokenBy = ('wakes' in about ? about.wakes[0] : about)?.wokenBy ?? nobodysWords;
  // Without a chat or task in common, one's work need not wait for another's, nor get their rights.
  const people = conversationId || taskId ? '' : colleaguesIn(wokenBy).join(' ');
  const mail = origin?.mailScope ? mailOriginKey(origin) : origin?.mailProvenance && origin.source;
  return [conversationId, taskId, mail, people].join('\n');
}

/** A wake for lines that an earlier turn has taken in, or that are gone. */
function isSpent(services: Services, wake: Wake): boolean {
  const { agentId, reason, conversationId, note } = wake;
  if (isOrderOver(services, wake)) return true;
  const onlyForLines = reason === 'message' && (!note || note === unaddressedLineNote);
  return onlyForLines && conversationId !== undefined && !hasUnread(services, agentId, conversationId);
}
