import { attempt } from '../../../../common/attempt.ts';
import { dropUndefined } from '../../../../common/columns.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import type { AgentInTurn } from '../../../models/home/home-notes.ts';
import { embeddingPaidNote } from '../../../models/uses/embedding-route.ts';
import type { Services } from '../../../services.ts';
import { maskText } from '../../../tools/pipeline/masking.ts';
import { catalogOpenHint } from '../../finder/catalog/catalog-lines.ts';
import { searchCatalog } from '../../finder/catalog/search-catalog.ts';
import { noteReader } from '../../finder/note-reader.ts';
import { memoryKey } from '../../search/note-cache.ts';
import { type FoundWords, noteFacts, plainWords, wordsOfNote } from '../../words/note-facts.ts';
import { roundScore } from '../blend-hits.ts';
import { noEmbedderNote } from '../embedding-queue.ts';
import type { FileHit, FileHits, FileSearch } from '../files/vector-index.ts';
import { hitLimit } from '../files/vector-index.ts';

const maxHops = 2;
const hitsThatHop = 3;
const leastHopScore = 0.3;
const hopQueryChars = 600;

export interface VectorHit extends FileHit {
  /** The path of the hit whose text found this one. */
  via?: string;
}

interface VectorHits extends FileHits {
  hits: VectorHit[];
}

/** Searches memory, the catalog and added files as this agent in this turn. With hops, the best hits' own texts search on. */
export async function vectorSearch(
  services: Services,
  reader: AgentInTurn,
  { query, in: given, k, hops = 0 }: Omit<FileSearch, 'reader'> & { hops?: number },
): Promise<VectorHits> {
  const places = given.map((place) => place.trim()).filter(Boolean);
  const limit = hitLimit(k);
  const search = (text: string) => searchPlaces(services, reader, text, places, limit);
  const first = await search(query);
  const hits: VectorHit[] = [...first.hits];

  let level = first.hits;
  for (let hop = 1; hop <= Math.min(hops, maxHops); hop++) {
    const known = hits.length;
    for (const from of level.slice(0, hitsThatHop)) {
      for (const hit of (await search(firstChars(from.snippet, hopQueryChars))).hits) {
        const score = from.score * hit.score;
        const isKnown = hits.some(({ path, chunk }) => path === hit.path && chunk === hit.chunk);
        if (score >= leastHopScore && !isKnown) hits.push({ ...hit, score: roundScore(score), via: from.path });
      }
    }
    level = bestFirst(hits.slice(known));
  }

  const notes = [first.note, !services.vectors.available() && noMeaningNote(services)];
  return dropUndefined({
    hits: bestFirst(hits).slice(0, limit),
    searched: { places, embeddedFiles: first.embeddedFiles },
    note: notes.filter(Boolean).join(' ') || undefined,
  });
}

export function isMemoryPlace(place: string): boolean {
  return /^memory(?:[\\/]|$)/.test(place);
}

async function searchPlaces(services: Services, reader: AgentInTurn, query: string, places: string[], limit: number) {
  const folders = places.filter(isMemoryPlace);
  const paths = places.filter((place) => !isMemoryPlace(place) && place !== 'catalog');
  const [notes, entries, files] = await Promise.all([
    folders.length > 0
      ? services.knowledge.search({ text: query, folders, limit, accepts: noteReader(services, reader) })
      : [],
    places.includes('catalog') ? searchCatalog(services, { id: reader.agentId }, query, limit) : [],
    paths.length > 0 ? services.vectors.search({ query, in: paths, k: limit, reader }) : undefined,
  ]);
  const factsOf = noteFacts(services, reader);
  // Masked here, since whoever shows a snippet cuts it.
  const whole = (path: string, text: FoundWords, score: number) => ({
    path,
    chunk: 0,
    snippet: plainWords(maskText(services, text)),
    score,
  });
  const hits: FileHit[] = [
    ...notes.map(({ item, score }) =>
      whole(memoryKey(item.id.replaceAll(':', '/')), wordsOfNote(item, factsOf(item)), score),
    ),
    ...entries.map(({ entry, score }) =>
      whole(entry.key, plainWords(`${entry.title}: ${entry.description} · ${catalogOpenHint(entry)}`), score),
    ),
    ...(files?.hits ?? []),
  ];
  return {
    hits: bestFirst(hits).slice(0, limit),
    note: files?.note,
    embeddedFiles: files?.searched.embeddedFiles ?? 0,
  };
}

function bestFirst(hits: VectorHit[]): VectorHit[] {
  return hits.toSorted((a, b) => b.score - a.score);
}

function noMeaningNote(services: Services): string {
  return attempt(() => embeddingPaidNote(services, services.vectors.localPossible())) ?? noEmbedderNote;
}
