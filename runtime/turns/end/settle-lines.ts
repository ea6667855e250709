import type { Message } from '../../../common/records/message.ts';
import { chatCoalesceKey } from '../../org/delivery/wake-keys.ts';
import type { Services } from '../../services.ts';
import type { WakeReturn } from '../../tasks/wakes/wake-returns.ts';
import { correctedLines } from '../answer/answer-rule.ts';
import { idsOf } from '../dispatch/claim-work.ts';
import { wordsOfLines } from '../input/words-of.ts';
import type { Turn } from '../run/turn.ts';
import { finishWakes } from './finish-wakes.ts';
import { type EndWith, linesAfter } from './lines-after.ts';
import { markAnswered, markInputRead, markTurnRead } from './mark-read.ts';
import { noteSeenTo, unreadOf } from './seen-to.ts';

/** The turn is through with its lines: they count as read, and its wakes are over. */
export function settleLines(services: Services, turn: Turn, end: EndWith<'seenTo' | 'stopped' | 'left'>): void {
  const after = linesAfter[end];
  const unread = unreadOf(services, turn);
  const corrected = end === 'done' ? correctedLines(services, turn) : [];
  if (end === 'answered') markAnswered(services, turn, turn.steering.beginAnew());
  else if (after === 'seenTo') markTurnRead(services, turn, corrected);
  else markInputRead(services, turn);
  if (after !== 'left') noteSeenTo(services, turn, unread);
  finishWakes(services, turn);
  if (corrected.length > 0) wakeFor(services, turn, corrected);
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
  wakes.release(idsOf(work.wakes), why, more);
}
