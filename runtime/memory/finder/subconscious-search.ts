import { firstChars, oneLine } from '../../../common/text/cut-text.ts';
import type { Services } from '../../services.ts';
import { newestFactsFirst } from '../words/dated-facts.ts';
import type { FinderContext, KnowledgeCandidate } from './candidate.ts';

export interface HeadedCandidate extends KnowledgeCandidate {
  /** How a note or a reference begins. */
  head?: string;
}

const maxHeadChars = 200;

/** The finder's search on behalf of an agent's companion. It never fails. */
export async function subconsciousSearch(
  services: Services,
  { text, limit = 10, ...context }: FinderContext & { text: string; limit?: number },
): Promise<HeadedCandidate[]> {
  if (!text.trim()) return [];
  try {
    const found = await services.knowledgeFinder.find(context, { query: text, limit });
    return found.map((candidate) => (candidate.authority === 'hint' ? withHead(services, candidate) : candidate));
  } catch {
    return [];
  }
}

function withHead({ knowledge, secrets }: Services, candidate: KnowledgeCandidate): HeadedCandidate {
  const body = oneLine(secrets.redact(newestFactsFirst(knowledge.get(candidate.id.slice('note:'.length))?.body ?? '')));
  return { ...candidate, head: body.length > maxHeadChars ? `${firstChars(body, maxHeadChars)} …` : body };
}
