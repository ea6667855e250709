import { OstrelError } from '../../../common/errors.ts';
import type { CallRecord } from '../../../common/records/call.ts';
import type { CallSeat } from '../call-seat.ts';
import type { CallRow } from './call-rows.ts';

export type CallAction = 'answer' | 'move' | 'join';

/** Only the person answers a ring, and only the holder's own person moves a call; everybody else joins beside it. */
export function requireCallAction(
  { id, holderOut, personId }: CallRecord,
  state: CallRow['state'],
  seat: CallSeat,
  move: boolean,
): CallAction {
  const details = { callId: id };
  if (state === 'running') return move && seat.personId && !holderOut && personId === seat.personId ? 'move' : 'join';
  if (state !== 'ringing') throw new OstrelError('conflict', 'The call already ended.', { details });
  if (!seat.personId) throw new OstrelError('forbidden', 'Only the person answers a ring.', { details });
  return 'answer';
}
