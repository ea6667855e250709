import { batchesOf } from '../../../common/batches.ts';
import { type FoundNote, noteWords } from '../../../common/records/knowledge.ts';
import { matchesQuery, searchSnippet } from '../../../common/text/search-text.ts';
import { foldedWords } from '../../../common/text/unparted-words.ts';
import { nextRound } from '../../../machine/next-round.ts';
import type { Services } from '../../services.ts';
import { newestFactsFirst } from '../words/dated-facts.ts';

const notesAtOnce = 200;

/**
 * For the person, who knows what they look for: each note that holds every word, whoever may hear of it, and none that
 * only means the same.
 */
export async function findNotesByWords(
  services: Services,
  query: string,
  limit: number,
  skip = 0,
): Promise<FoundNote[]> {
  const found: FoundNote[] = [];
  let passed = 0;
  if (foldedWords(query).length === 0) return found;
  for (const batch of batchesOf(await services.knowledge.newest(), notesAtOnce)) {
    for (const item of batch) {
      if (!matchesQuery(noteWords(item), query) || passed++ < skip) continue;
      const { id, scope, scopeId, title, body } = item;
      const text = newestFactsFirst(services.secrets.redact(body));
      found.push({ id, scope, scopeId, title: services.secrets.redact(title), snippet: searchSnippet(text, query) });
      if (found.length === limit) return found;
    }
    await nextRound();
  }
  return found;
}
