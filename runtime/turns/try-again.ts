import type { Message } from '../../common/records/message.ts';
import { cutText } from '../../common/text/cut-text.ts';

/** Somebody wants another try at an agent's answer that failed or was stopped. */
export function tryAgainWake({ id, authorId, conversationId, state, meta: { error } }: Message, asker = 'The person') {
  const failed = error ? `failed (${cutText(error, 160)})` : 'failed';
  const note = `${asker} asked me to try again: my answer ${state === 'stopped' ? 'was stopped' : failed}.`;
  return { agentId: authorId, reason: 'manual', conversationId, note, coalesceKey: `retry:${id}` } as const;
}

export function canBeTriedAgain({ authorKind, state }: Message): boolean {
  return authorKind === 'agent' && (state === 'failed' || state === 'stopped');
}
