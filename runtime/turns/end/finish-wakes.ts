import { endOrders } from '../../org/delivery/call-orders.ts';
import { unaddressedLineNote } from '../../org/delivery/routing/place-unaddressed.ts';
import type { Services } from '../../services.ts';
import type { Wake } from '../../tasks/wakes/wake.ts';
import { idsOf, subjectOf } from '../dispatch/claim-work.ts';
import { hasUnread } from '../input/chat-delta.ts';
import { isRetryNote } from '../retry-note.ts';
import type { Turn } from '../run/turn.ts';

/**
 * After the read mark has moved: ends the turn's wakes, and with them the retry of an earlier failed turn whose
 * lines this one has dealt with. That retry would do answered or stopped work once more.
 */
export function finishWakes(services: Services, { work: { agent, wakes, conversationId } }: Turn): void {
  services.wakes.done(idsOf(wakes));
  endOrders(
    services,
    agent.id,
    wakes.map(({ coalesceKey }) => coalesceKey),
  );
  const retries = services.wakes
    .list(agent.id)
    .filter((wake) => retriesLines(wake) && wakes.some((own) => subjectOf(own) === subjectOf(wake)));
  if (retries.length > 0 && conversationId && !hasUnread(services, agent.id, conversationId))
    services.wakes.done(idsOf(retries));
}

function retriesLines({ reason, claimedAt, note = '' }: Wake): boolean {
  const notes = note.replace(unaddressedLineNote, '').split('\n\n').filter(Boolean);
  return reason === 'message' && claimedAt === undefined && notes.length > 0 && notes.every(isRetryNote);
}
