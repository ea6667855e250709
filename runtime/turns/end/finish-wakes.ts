import { endOrders } from '../../org/delivery/call-orders.ts';
import { unaddressedLineNote } from '../../org/delivery/routing/place-unaddressed.ts';
import type { Services } from '../../services.ts';
import type { Wake } from '../../tasks/wakes/wake.ts';
import { idsOf } from '../dispatch/claim-work.ts';
import { hasUnread } from '../input/chat-delta.ts';
import { isRetryNote } from '../retry-note.ts';
import type { Turn } from '../run/turn.ts';

/**
 * After the read mark has moved: ends the turn's wakes, and with them the retry of an earlier failed turn whose
 * lines this one has dealt with. That retry would do answered or stopped work once more.
 */
export function finishWakes(services: Services, { work }: Turn): void {
  const { agent, wakes, conversationId, taskId, isBehind } = work;
  // Some of their lines may not have reached the turn. The next look at the agent's work drops a wake whose lines are read.
  if (isBehind) services.wakes.release(idsOf(wakes), 'answered');
  else services.wakes.done(idsOf(wakes));
  endOrders(services, agent.id, wakes);
  if (!conversationId) return;
  const retries = services.wakes
    .list(agent.id)
    .filter((wake) => retriesLines(wake) && wake.conversationId === conversationId && wake.taskId === taskId);
  const isOver = (wake: Wake) => !hasUnread(services, agent.id, conversationId, wake);
  services.wakes.done(idsOf(retries.filter(isOver)));
}

function retriesLines({ reason, claimedAt, note = '' }: Wake): boolean {
  const notes = note.replace(unaddressedLineNote, '').split('\n\n').filter(Boolean);
  return reason === 'message' && claimedAt === undefined && notes.length > 0 && notes.every(isRetryNote);
}
