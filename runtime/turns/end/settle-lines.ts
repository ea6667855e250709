import type { Services } from '../../services.ts';
import type { WakeReturn } from '../../tasks/wakes/wake-returns.ts';
import { idsOf } from '../dispatch/claim-work.ts';
import type { Turn } from '../run/turn.ts';
import { finishWakes } from './finish-wakes.ts';
import { type EndWith, linesAfter } from './lines-after.ts';
import { markAnswered, markInputRead, markTurnRead } from './mark-read.ts';
import { noteSeenTo, unreadOf } from './seen-to.ts';

/** The turn is through with its lines: they count as read, and its wakes are over. */
export function settleLines(services: Services, turn: Turn, end: EndWith<'seenTo' | 'stopped' | 'left'>): void {
  const after = linesAfter[end];
  const unread = unreadOf(services, turn);
  if (end === 'answered') markAnswered(services, turn, turn.steering.beginAnew());
  else if (after === 'seenTo') markTurnRead(services, turn);
  else markInputRead(services, turn);
  if (after !== 'left') noteSeenTo(services, turn, unread);
  finishWakes(services, turn);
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
