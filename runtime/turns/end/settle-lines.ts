import type { Message } from '../../../common/records/message.ts';
import { guarded } from '../../../machine/log/log.ts';
import { endOrders } from '../../org/delivery/call-orders.ts';
import { besideUnaddressed } from '../../org/delivery/routing/place-unaddressed.ts';
import { chatCoalesceKey } from '../../org/delivery/wake-keys.ts';
import type { Services } from '../../services.ts';
import type { ClaimedWake, Wake } from '../../tasks/wakes/wake.ts';
import type { WakeReturn } from '../../tasks/wakes/wake-returns.ts';
import { correctedLines } from '../answer/answer-rule.ts';
import { claimLinesBehind, hasAny, wakeIds } from '../dispatch/claim-work.ts';
import { hasUnread } from '../input/chat-delta.ts';
import { wordsOfLines } from '../input/words-of.ts';
import type { Cut } from '../journal/why-ended.ts';
import { isRetryNote } from '../retry-note.ts';
import type { Turn } from '../run/turn.ts';
import { markAnswered, markInputRead, markTurnRead } from './mark-read.ts';
import { noteSeenTo, unreadOf } from './seen-to.ts';

/** Every way in which a turn ends for the lines that it was about. */
type TurnEnd =
  | 'done'
  /** Its answer is whole, and it goes on with lines that came in behind that. */
  | 'answered'
  /** It broke off within an answer, which stays: its reader decides how it goes on. */
  | 'halfAnswered'
  | 'failed'
  /** It failed for the last time. */
  | 'givenUp'
  | 'stopped'
  | Cut
  /** Its PC cannot be reached, and another one goes on with the agent: before it had called anything, or later. */
  | 'lostAtOnce'
  | 'lostMidway';

type LinesAfter =
  /** They are seen to, on all PCs. */
  | 'seenTo'
  /** The same, but for those that came in while it ran. */
  | 'stopped'
  /** The agent leaves them until it is asked again. Where another PC had begun with them, they may still be seen to. */
  | 'left'
  /** The agent takes them up again by itself. */
  | 'again'
  /** They wait, and the chat says for what. */
  | 'waiting';

/** What becomes of these lines. */
export const linesAfterEnd = {
  done: 'seenTo',
  answered: 'seenTo',
  stopped: 'stopped',
  halfAnswered: 'left',
  givenUp: 'left',
  failed: 'again',
  urgent: 'again',
  shutdown: 'again',
  reminder: 'again',
  steps: 'again',
  continue: 'again',
  move: 'again',
  sleep: 'again',
  joined: 'again',
  lostAtOnce: 'again',
  lostMidway: 'waiting',
} as const satisfies Readonly<Record<TurnEnd, LinesAfter>>;

/** The ends after which lines come to this. */
type EndWith<After extends LinesAfter> = {
  [End in TurnEnd]: (typeof linesAfterEnd)[End] extends After ? End : never;
}[TurnEnd];

/** The turn is through with its lines: they count as read, and its wakes are over. */
export function settleLines(services: Services, turn: Turn, end: EndWith<'seenTo' | 'stopped' | 'left'>): void {
  const after = linesAfterEnd[end];
  const unread = unreadOf(services, turn);
  const corrected = end === 'done' ? correctedLines(services, turn) : [];
  if (end === 'answered') markAnswered(services, turn, turn.steering.beginAnew());
  else if (after === 'seenTo') markTurnRead(services, turn, corrected);
  else markInputRead(services, turn);
  if (after !== 'left') noteSeenTo(services, turn, unread);
  finishWakes(services, turn);
  if (corrected.length > 0) wakeFor(services, turn, corrected);
}

/**
 * After the read mark has moved: ends the turn's wakes, and with them the retry of an earlier failed turn whose
 * lines this one has dealt with. That retry would do answered or stopped work once more.
 */
function finishWakes(services: Services, { work }: Turn): void {
  const { agent, wakes, conversationId, taskId, isBehind } = work;
  // Some of their lines may not have reached the turn. The next look at the agent's work drops a wake whose lines are read.
  if (isBehind) services.wakes.release(wakeIds(wakes), 'answered');
  else services.wakes.done(wakeIds(wakes));
  endOrders(services, agent.id, wakes);
  if (!conversationId) return;
  const retries = services.wakes
    .list(agent.id)
    .filter((wake) => retriesLines(wake) && wake.conversationId === conversationId && wake.taskId === taskId);
  const isOver = (wake: Wake) => !hasUnread(services, agent.id, conversationId, wake);
  services.wakes.done(wakeIds(retries.filter(isOver)));
}

function retriesLines({ reason, claimedAt, note }: Wake): boolean {
  const notes = besideUnaddressed(note);
  return reason === 'message' && claimedAt === undefined && notes.length > 0 && notes.every(isRetryNote);
}

function wakeFor(services: Services, { work }: Turn, lines: readonly Message[]): void {
  const { agent, conversationId = '', taskId } = work;
  const about = { agentId: agent.id, conversationId, taskId, coalesceKey: chatCoalesceKey(conversationId) };
  services.wakes.wake({ ...about, reason: 'message', wokenBy: wordsOfLines(services, lines) });
}

interface Return {
  why: WakeReturn;
  dueAt?: number;
  /** What the agent reads then. */
  note?: string;
}

/** The lines stay unread, and its wakes bring them again. That it ends so is checked where this is compiled. */
export function giveLinesBack(
  { wakes }: Services,
  { work }: Turn,
  _end: EndWith<'again'>,
  { why, ...more }: Return,
): void {
  wakes.release(wakeIds(work.wakes), why, more);
}

/**
 * The model has given a whole answer, and goes on with lines that came in behind it. The answer is final: whatever becomes of
 * the turn from here on is about these lines alone, as though it had begun with them.
 */
export function settleAnswered(services: Services, turn: Turn): void {
  const settle = () => {
    const { work } = turn;
    if (work.split || !turn.draft.closeBeforeNewLines()) return;
    settleLines(services, turn, 'answered');
    work.isBehind = true;
    const wakes = claimLinesBehind(services, work);
    // Where none waits, those that are done still tell for whom the turn is.
    const [first, ...others] = work.wakes;
    work.wakes = hasAny(wakes) ? wakes : [asDone(first), ...others.map(asDone)];
  };
  guarded(services.log, 'answered lines not settled', () => services.db.tx(settle), { runId: turn.runId });
}

function asDone(wake: ClaimedWake): ClaimedWake {
  return { ...wake, note: undefined, attempts: 1 };
}
