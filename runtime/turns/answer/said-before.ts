import { asText } from '../../../common/json.ts';
import { parseChatBlocks } from '../../org/chat-blocks/parse-chat-blocks.ts';
import type { Services } from '../../services.ts';
import { isResumed } from '../input/earlier-attempts.ts';
import type { Turn } from '../run/turn.ts';
import { hasAnsweredSince } from './answer-rule.ts';
import type { Stays } from './stays-beside.ts';

interface Said {
  text: string;
  stays: Stays;
}

/**
 * What the runs that were cut off said beside their calls. It left the chat with them, while the agent, who goes on from
 * there, takes it for heard.
 */
export function saidBefore(services: Services, turn: Turn): Said[] {
  const { runs, chats } = services;
  const { work, earlier } = turn;
  if (!isResumed(work) || earlier.length === 0) return [];
  const lines = work.conversationId ? chats.messages(work.conversationId, { limit: 50 }) : [];
  // What the person stopped has left its words there.
  const isHeard = (id: string) =>
    lines.some(({ runId, state, body }) => runId === id && body && (state === 'stopped' || state === 'failed'));
  // A line shows neither blocks nor `<idle/>`.
  const stands = (id: string, text: string) => {
    const { rest } = parseChatBlocks(text, { final: true });
    return lines.some(({ runId, state, body }) => runId === id && state === 'final' && body.includes(rest));
  };
  return earlier
    .toReversed()
    .filter(({ id, status }) => status !== 'done' && !isHeard(id))
    .flatMap(({ id }) => runs.items(id, { kinds: ['note'] }))
    .flatMap(({ runId, createdAt, data: { text, stays } }) => {
      const isSaid = stays === 'always' || stays === 'last';
      const isMissing = isSaid && !stands(runId, asText(text)) && !hasAnsweredSince(services, turn, createdAt);
      return isMissing ? { text: asText(text), stays } : [];
    });
}
