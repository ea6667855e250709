import { foldForMatch } from '../../../common/text/keywords.ts';
import { Database } from '../../storage/database.ts';
import { indexQuery } from './index-query.ts';

export interface IndexedItem {
  id: string;
  /** The item is written again when this differs from the last sync. */
  version: string;
  text(): { title: string; description?: string; body?: string };
}

interface Hit {
  id: string;
  /** 1 for the best hit, a fraction of it for the others. */
  score: number;
}

const maxBodyChars = 32_768;

/** A small full-text index in memory. */
export class SimilarWorkIndex {
  readonly #db = new Database(':memory:');
  readonly #stored = new Map<string, { version: string; rowid: number | bigint }>();
  #terms?: Map<string, number>;

  constructor() {
    this.#db.exec(`
      CREATE VIRTUAL TABLE words USING fts5(
        id UNINDEXED, title, description, body, tokenize = 'unicode61 remove_diacritics 2'
      );
      CREATE VIRTUAL TABLE words_vocab USING fts5vocab(words, row);`);
  }

  /** Makes the index hold these items, writing only what has gone or changed. */
  sync(items: readonly IndexedItem[]): void {
    const wanted = new Map<string, IndexedItem>();
    for (const item of items) if (!wanted.has(item.id)) wanted.set(item.id, item);
    const stale = [...this.#stored].filter(([id, { version }]) => wanted.get(id)?.version !== version);
    const changed = [...wanted.values()].filter(({ id, version }) => this.#stored.get(id)?.version !== version);
    if (stale.length === 0 && changed.length === 0) return;

    this.#db.tx(() => {
      for (const [id, { rowid }] of stale) {
        this.#db.run('DELETE FROM words WHERE rowid = ?', [rowid]);
        this.#stored.delete(id);
      }
      for (const item of changed) this.#write(item);
    });
    this.#terms = undefined;
  }

  search(text: string, most: number, accepts: (id: string) => boolean = () => true): Hit[] {
    const ranked: { id: string; s: number }[] = [];
    for (const row of this.#matches(indexQuery(text, this.terms()))) {
      if (accepts(row.id) && ranked.push(row) >= most) break;
    }
    const best = -(ranked[0]?.s ?? 0);
    return ranked.map(({ id, s }) => ({ id, score: best > 0 ? Math.round((-s / best) * 1000) / 1000 : 1 }));
  }

  /** Every indexed term with the number of items that hold it. */
  terms(): ReadonlyMap<string, number> {
    this.#terms ??= new Map(
      this.#db.all('SELECT term, doc FROM words_vocab').map(({ term, doc }) => [String(term), Number(doc)]),
    );
    return this.#terms;
  }

  df(term: string): number {
    return this.terms().get(term) ?? 0;
  }

  size(): number {
    return this.#stored.size;
  }

  #write(item: IndexedItem): void {
    try {
      const { title, description = '', body = '' } = item.text();
      const texts = [title, description, body.slice(0, maxBodyChars)].map(foldForMatch);
      const { lastInsertRowid } = this.#db.run('INSERT INTO words VALUES (?, ?, ?, ?)', [item.id, ...texts]);
      this.#stored.set(item.id, { version: item.version, rowid: lastInsertRowid });
    } catch {
      // One unreadable item stays out; the others are still found.
    }
  }

  #matches(query: string): { id: string; s: number }[] {
    // The weights go by column, `id` first: a title counts four times as much as the other texts.
    const sql = 'SELECT id, bm25(words, 10.0, 4.0, 1.0) AS s FROM words WHERE words MATCH ? ORDER BY s';
    try {
      return query ? this.#db.all(sql, [query]) : [];
    } catch {
      return [];
    }
  }
}
