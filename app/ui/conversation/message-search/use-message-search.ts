import { useListAtRest } from '../../controls/hooks/use-list-at-rest.ts';
import { rpc } from '../../foundation/link/rpc.ts';

/** The runtime searches for no longer a text. */
const maxQuery = 200;
const hitsAtOnce = 20;

/** Shorter texts stand in too many lines to search all chats for. A Chinese or Korean word has no more than two signs. */
export function saysEnough(text: string): boolean {
  return text.length >= (/[\u2e80-\ud7ff]/.test(text) ? 2 : 3);
}

/** The lines that hold a text, in one chat or in all. */
export function useMessageSearch(text: string | undefined, conversationId?: string) {
  const question = text ? { text: text.slice(0, maxQuery), conversationId } : undefined;
  const search = useListAtRest(
    question,
    hitsAtOnce,
    (asked, part) => rpc.call('chats.search', { ...asked, ...part }),
    ({ message }) => message.id,
  );
  return { ...search, waiting: question !== undefined && !search.items && !search.error };
}
