import { attempt } from '../../../common/attempt.ts';
import { batchesOf } from '../../../common/batches.ts';
import type { KnowledgeItem } from '../../../common/records/knowledge.ts';
import { foldForMatch } from '../../../common/text/keywords.ts';
import { savedText } from '../../../common/time/time-texts.ts';
import { nextRound } from '../../../machine/next-round.ts';
import type { Services } from '../../services.ts';
import { matchQuery } from '../../tasks/similar/match-query.ts';
import { newestItemFirst } from '../folder/list-notes.ts';
import type { MemoryFolder } from '../folder/memory-folder.ts';
import type { NoteTimes } from '../folder/note-files.ts';
import type { MeaningDoc } from '../vectors/meaning-doc.ts';
import { spacedWords } from '../words/text-similarity.ts';
import type { KnowledgeHit, KnowledgeQuery } from './knowledge-query.ts';
import { inFolders, noteMatches } from './knowledge-query.ts';
import type { CachedNote } from './note-cache.ts';
import { memoryKey, NoteCache } from './note-cache.ts';

interface Found {
  note: CachedNote;
  score: number;
  byMeaning?: boolean;
}

const fewestWordHitsToBlend = 30;
const maxWhyWords = 4;
const notesAtOnce = 500;

/** Finds notes by the codes they name, by their words and, with an embedding model, by their meaning. */
export class MemoryHits {
  readonly #cache: NoteCache;

  constructor(
    memory: MemoryFolder,
    private readonly services: Pick<Services, 'clock' | 'rootWatcher' | 'vectors'>,
  ) {
    this.#cache = new NoteCache(memory, services);
  }

  changed(path: string): void {
    this.#cache.changed(path);
  }

  /** The note as it was read last, before what may have changed since. */
  readLast(path: string): KnowledgeItem | undefined {
    return this.#cache.notes.get(path)?.item;
  }

  /** The newest notes of the whole folder, newest first. */
  async read(): Promise<KnowledgeItem[]> {
    await this.#cache.refresh();
    return Array.from(this.#cache.notes.values(), ({ item }) => item).sort(newestItemFirst);
  }

  async times(): Promise<NoteTimes> {
    await this.#cache.refresh();
    return this.#cache.times;
  }

  async hits(
    query: KnowledgeQuery,
    text: string,
    folders: readonly string[],
    limit: number,
    now: number,
    zone: string,
  ): Promise<KnowledgeHit[]> {
    await this.#cache.refresh();
    const { tokens, ids } = matchQuery(text);
    const isCandidate = ({ path, item }: CachedNote) => inFolders(path, folders) && noteMatches(item, query, now);
    const exact = new Set((await this.#naming(ids)).filter(isCandidate));
    await nextRound();
    const others = await this.#ranked(text, limit, (note) => !exact.has(note) && isCandidate(note));
    const found: Found[] = [...Array.from(exact, (note) => ({ note, score: 1 })), ...others];
    return found
      .filter(({ note }) => this.#cache.notes.has(note.path))
      .slice(0, limit)
      .map(({ note: { item }, score, byMeaning }) => {
        const reason = byMeaning ? 'similar meaning' : whyWords(item, tokens);
        return { item, score, why: [reason, savedText(item.recordedAt, now, zone)].filter(Boolean).join(' · ') };
      });
  }

  async #naming(ids: string[]): Promise<CachedNote[]> {
    if (ids.length === 0) return [];
    const codes = ids.map(spacedWords);
    const naming: CachedNote[] = [];
    for (const batch of batchesOf([...this.#cache.notes.values()], notesAtOnce)) {
      naming.push(...batch.filter(({ words }) => codes.some((code) => words.includes(code))));
      await nextRound();
    }
    return naming.sort((a, b) => newestItemFirst(a.item, b.item));
  }

  async #ranked(text: string, limit: number, accepts: (note: CachedNote) => boolean): Promise<Found[]> {
    const { notes, index } = this.#cache;
    const found = (path: string, hit: Omit<Found, 'note'>): Found[] => {
      const note = notes.get(path);
      return note && accepts(note) ? [{ note, score: hit.score, byMeaning: hit.byMeaning }] : [];
    };
    const { vectors } = this.services;
    const byMeaning = vectors.available();
    const most = byMeaning ? Math.max(limit, fewestWordHitsToBlend) : limit;
    const wordHits = attempt(() => index.search(text, most, (path) => found(path, { score: 0 }).length > 0)) ?? [];
    const byWords = wordHits.flatMap((hit) => found(hit.id, hit));
    if (!byMeaning) return byWords;

    const docs: MeaningDoc[] = [];
    for (const note of notes.values()) if (accepts(note)) docs.push(note.doc);
    const words = byWords.map(({ note, score }) => ({ key: note.doc.key, score }));
    try {
      const { hits } = await vectors.rank({ query: text, limit, words, docs });
      return hits.flatMap((hit) => found(hit.key.slice(memoryKey('').length), hit));
    } catch {
      return byWords;
    }
  }
}

function whyWords({ title, description = '', body }: KnowledgeItem, tokens: string[]): string {
  const text = foldForMatch(`${title} ${description} ${body}`);
  const words = tokens.filter((token) => text.includes(token)).slice(0, maxWhyWords);
  return words.length > 0 ? `matches '${words.join(' ')}'` : '';
}
