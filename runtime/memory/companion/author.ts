import type { KnowledgeItem } from '../../../common/records/knowledge.ts';
import { wordOverlapShare } from '../words/text-similarity.ts';

/** What the companion is called on notes, efforts, costs and in routing. */
export const subconsciousId = 'subconscious';

export function noteSource({ conversationId, thread }: { conversationId?: string; thread?: string }): string {
  return conversationId ? `chat:${conversationId}` : thread || subconsciousId;
}

/** Pinned notes and references are the person's own words: the companion never changes one. */
export function isFixedNote({ pinned, kind, scope }: KnowledgeItem): boolean {
  return pinned || kind === 'reference' || scope === 'reference';
}

/** A text of which less than a third stands in what the model was shown is made up. */
export function isGrounded(shown: string, title: string, text: string): boolean {
  return (wordOverlapShare(shown, `${title} ${text}`) ?? 1) >= 1 / 3;
}
