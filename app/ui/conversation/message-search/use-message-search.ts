import { useAnswerAtRest } from '../../controls/hooks/use-answer-at-rest.ts';
import { rpc } from '../../foundation/link/rpc.ts';

/** The runtime searches for no longer a text. */
const maxQuery = 200;

/** Shorter texts stand in too many lines to search all chats for. A Chinese or Korean word has no more than two signs. */
export function saysEnough(text: string): boolean {
  return text.length >= (/[\u2e80-\ud7ff]/.test(text) ? 2 : 3);
}

/** The lines that hold a text, in one chat or in all. */
export function useMessageSearch(text: string | undefined, conversationId?: string) {
  const question = text ? { text: text.slice(0, maxQuery), conversationId, limit: 20 } : undefined;
  const { data, error } = useAnswerAtRest(question, (params) => rpc.call('chats.search', params));
  return { data, error, waiting: question !== undefined && !data && !error };
}
