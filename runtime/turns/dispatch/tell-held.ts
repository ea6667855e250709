import type { Services } from '../../services.ts';
import type { Wake } from '../../tasks/wakes/wake.ts';
import type { NoRoute } from '../route/no-route.ts';

/** The type of the note that says so. */
export const heldStatus = 'work_held';

/**
 * Says in the work's chat why nothing comes: once after each line of a person, unless the line of a failed turn has
 * said it. Where a model that they chose cannot run, it also asks whether another may do the work, and again after other
 * words of the agent.
 */
export function tellHeld(
  { chats }: Services,
  { agentId, reason, conversationId }: Pick<Wake, 'agentId' | 'reason' | 'conversationId'>,
  { paid, why, bound, offer }: NoRoute,
): void {
  if (!conversationId || (reason !== 'message' && !bound)) return;
  const last = chats
    .messages(conversationId, { limit: 10 })
    .findLast(
      ({ authorKind, authorId, kind, meta, state }) =>
        authorKind === 'human' ||
        (state === 'failed' && !bound) ||
        (bound && authorId === agentId && kind === 'text' && state === 'final') ||
        meta.status?.type === heldStatus,
    );
  if (bound ? last?.meta.status : last?.authorKind !== 'human') return;
  // The router's own words also tell agents and scripts what to do.
  const words = paid
    ? 'Only paid use could run this, and paid use is off (Settings › Models).'
    : why.replace(/\.?$/, '.');
  const waits = bound ? '' : ' Your message waits until a model can run it.';
  const text = `${chats.nameOf(agentId)} cannot answer yet. ${words}${waits}`;
  chats.status(conversationId, { type: heldStatus, text, details: { agentId, ...(offer && { offer }) } });
}
