import type { Database } from '../../storage/database.ts';
import { KvStore } from '../../storage/kv-store.ts';
import type { Moves } from '../merge/numbering-result.ts';
import { CellRewriter } from './cell-rewriter.ts';
import { isInJournal, type ReferenceColumn, referenceColumns } from './reference-columns.ts';

const namespace = 'journal-moves';
const rowsAtOnce = 100;
const sliceMs = 1000;

/**
 * Lets the ids in the steps of the agents' runs follow, the newest first, in as many pieces as it takes. Until all have, no
 * agent may work, nothing may leave for another PC, and no id may move again.
 */
export class JournalMoves {
  readonly #kv: KvStore;
  #rewriter?: CellRewriter;
  #columns?: ReferenceColumn[];

  constructor(private readonly db: Database) {
    this.#kv = new KvStore(db);
  }

  /** Belongs into the transaction that moves the ids. */
  note(ids: Moves<string>): void {
    const last = Number(this.db.get('SELECT max(rowid) AS row FROM run_items')?.row ?? 0);
    if (last === 0) return;
    this.#kv.set(namespace, 'ids', ids, 0);
    this.#kv.set(namespace, 'end', last + 1, 0);
  }

  followAll(): void {
    while (this.follow(sliceMs));
  }

  /** For about so long. Says whether some steps still hold old ids. */
  follow(ms: number): boolean {
    const last = this.#kv.get<number>(namespace, 'end');
    if (last === undefined) return false;
    const until = performance.now() + ms;
    return this.db.tx(() => {
      this.#rewriter ??= new CellRewriter(this.db, new Map(this.#kv.get<Moves<string>>(namespace, 'ids')));
      this.#columns ??= referenceColumns(this.db).filter(isInJournal);
      let end = last;
      do this.#rewriter.rewriteRows(this.#columns, end - rowsAtOnce, end);
      while ((end -= rowsAtOnce) > 0 && performance.now() < until);
      if (end > 0) this.#kv.set(namespace, 'end', end, 0);
      else this.#kv.deletePrefix(namespace, '');
      return end > 0;
    });
  }
}
