import { attempt } from '../../../common/attempt.ts';
import { comparedText } from '../../../common/text/keywords.ts';
import { stemWord } from '../../../common/text/search-text.ts';
import { Database } from '../../storage/database.ts';
import { keyTerms } from './key-terms.ts';
import { matchQuery, prefixTerm } from './match-query.ts';

const maxKeyTerms = 48;
const longestUnstemmed = 6;
const smallestPart = 4;

export interface IndexedItem {
  id: string;
  /** The item is written again when this differs from the stored one. */
  version: string;
  text(): { title: string; description?: string; body?: string };
}

interface Hit {
  id: string;
  /** 1 for the best hit, a fraction of it for the others. */
  score: number;
}

const maxBodyChars = 32_768;
const firstPage = 50;

/** A small full-text index in memory. */
export class SimilarWorkIndex {
  readonly #db = new Database(':memory:');
  readonly #stored = new Map<string, { version: string; rowid: number }>();
  readonly #ids = new Map<number, string>();

  constructor() {
    this.#db.exec(`
      CREATE VIRTUAL TABLE words USING fts5(
        id UNINDEXED, title, description, body, tokenize = 'unicode61 remove_diacritics 2'
      );
      CREATE VIRTUAL TABLE words_vocab USING fts5vocab(words, row);`);
  }

  /** Makes the index hold these items and no others. */
  sync(items: readonly IndexedItem[]): void {
    this.replace([...this.#stored.keys()], items);
  }

  /** Puts these items in the place of those with `ids`, writing only what has gone or changed. */
  replace(ids: readonly string[], items: readonly IndexedItem[]): void {
    const versions = new Map(items.map(({ id, version }) => [id, version]));
    this.#db.tx(() => {
      for (const id of ids) {
        const stored = this.#stored.get(id);
        if (!stored || stored.version === versions.get(id)) continue;
        this.#db.run('DELETE FROM words WHERE rowid = ?', [stored.rowid]);
        this.#stored.delete(id);
        this.#ids.delete(stored.rowid);
      }
      for (const item of items) if (!this.#stored.has(item.id)) this.#write(item);
    });
  }

  search(text: string, most: number, accepts: (id: string) => boolean = () => true): Hit[] {
    const ranked: { id: string; s: number }[] = [];
    for (const { rowid, s } of this.#matches(indexQuery(text, (term) => this.df(term) > 0))) {
      const id = this.#ids.get(rowid);
      if (id !== undefined && accepts(id) && ranked.push({ id, s }) >= most) break;
    }
    const best = -(ranked[0]?.s ?? 0);
    return ranked.map(({ id, s }) => ({ id, score: best > 0 ? Math.round((-s / best) * 1000) / 1000 : 1 }));
  }

  /** How many items hold the term. */
  df(term: string): number {
    return Number(this.#db.get('SELECT doc FROM words_vocab WHERE term = ?', [term])?.doc ?? 0);
  }

  #write(item: IndexedItem): void {
    try {
      const { title, description = '', body = '' } = item.text();
      const texts = [title, description, body.slice(0, maxBodyChars)].map(comparedText);
      const rowid = Number(this.#db.run('INSERT INTO words VALUES (?, ?, ?, ?)', [item.id, ...texts]).lastInsertRowid);
      this.#stored.set(item.id, { version: item.version, rowid });
      this.#ids.set(rowid, item.id);
    } catch {
      // One unreadable item stays out; the others are still found.
    }
  }

  /** Best first, and read only as far as they are wanted. */
  *#matches(query: string): Generator<{ rowid: number; s: number }> {
    // The weights go by column, `id` first: a title counts four times as much as the other texts.
    const sql = `SELECT rowid, bm25(words, 10.0, 4.0, 1.0) AS s FROM words WHERE words MATCH ?
      ORDER BY s, rowid LIMIT +? OFFSET +?`;
    for (let offset = 0, limit = firstPage; query; offset += limit, limit *= 20) {
      const page = attempt(() => this.#db.all<{ rowid: number; s: number }>(sql, [query, limit, offset])) ?? [];
      yield* page;
      if (page.length < limit) return;
    }
  }
}

/** The FTS5 query for a text, widened by what the index holds; empty when the text has no word to search for. */
function indexQuery(text: string, indexed: (term: string) => boolean): string {
  const terms = keyTerms(text, maxKeyTerms);
  const words = new Set([
    ...terms.map((term) => (term.length > longestUnstemmed ? stemWord(term) : term)),
    ...terms.flatMap((term) => compoundParts(term, indexed)),
    ...matchQuery(text, { maxTokens: maxKeyTerms }).added,
  ]);
  return [...words].map(prefixTerm).join(' OR ');
}

/** "steuerberatung" as "steuer" and "beratung", when the index knows both. */
function compoundParts(term: string, indexed: (term: string) => boolean): string[] {
  const parts: string[] = [];
  for (let cut = smallestPart; cut <= term.length - smallestPart; cut++) {
    const [first, second] = [term.slice(0, cut), term.slice(cut)];
    if (indexed(first) && (indexed(second) || indexed(stemWord(second)))) parts.push(first, stemWord(second));
  }
  return parts;
}
