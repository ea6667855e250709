import { systemId } from '../../../common/ids.ts';
import { heldStatus, waitReason } from '../../../common/org/line-waits.ts';
import type { Services } from '../../services.ts';
import type { Wake } from '../../tasks/wakes/wake.ts';
import type { NoRoute } from '../route/no-route.ts';

const linesLookedAt = 50;

const lineWaits = { cannot: 'answer', until: 'Your message' };
/** It has said that its parts are at work. */
const partsWait = { cannot: 'go on', until: 'Its work' };

/**
 * Says in the work's chat why nothing comes: once after each line of a person, unless the line of a failed turn has
 * said it. Where a model that they chose cannot run, it also asks whether another may do the work, and again after other
 * words of the agent.
 */
export function tellHeld(
  { chats }: Services,
  { agentId, reason, conversationId }: Pick<Wake, 'agentId' | 'reason' | 'conversationId'>,
  cause: NoRoute,
): void {
  const { bound, offer } = cause;
  const words = reason === 'split' ? partsWait : lineWaits;
  if (!conversationId || (reason !== 'message' && reason !== 'split' && !bound)) return;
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
  const end =
    cause.cause === 'noCredit' || cause.cause === 'atCap'
      ? ' Then write again: that tries it at once.'
      : ` ${words.until} waits until a model can run it.`;
  const waits = bound ? '' : end;
  const text = `${chats.nameOf(agentId)} cannot ${words.cannot} yet. ${waitReason(cause.cause, cause)}.${waits}`;
  chats.status(conversationId, { type: heldStatus, text, details: { agentId, ...(offer && { offer }) } });
}

/** Once the work begins: what they say would still stand there beside its answer. */
export function removeHeldLines({ chats }: Pick<Services, 'chats'>, agentId: string, chatId: string): void {
  for (const { id, meta } of chats.messages(chatId, { limit: linesLookedAt }))
    if (meta.status?.type === heldStatus && meta.status.details?.agentId === agentId) chats.removeMessage(id, systemId);
}
