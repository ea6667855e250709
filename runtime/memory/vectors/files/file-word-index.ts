import { basename } from 'node:path';
import { batchesOf } from '../../../../common/batches.ts';
import { nextRound } from '../../../../machine/next-round.ts';
import { SimilarWorkIndex } from '../../../tasks/similar/similar-work-index.ts';
import type { RankedHit } from '../blend-hits.ts';
import type { VectorStore } from '../vector-store.ts';
import { isFilePiece } from './place-keys.ts';

const piecesAtOnce = 50;

/** The words of the stored pieces of files. */
export class FileWordIndex {
  #index?: SimilarWorkIndex;
  readonly #versions = new Map<string, number>();
  #revision = -1;

  constructor(private readonly store: VectorStore) {}

  async search(query: string, most: number, accepts: (key: string) => boolean): Promise<RankedHit[]> {
    this.#index ??= new SimilarWorkIndex();
    await this.#catchUp(this.#index);
    return this.#index.search(query, most, accepts).map(({ id, score }) => ({ key: id, score }));
  }

  /** In slices, since the first search after a start reads every piece. */
  async #catchUp(index: SimilarWorkIndex): Promise<void> {
    const { store } = this;
    const { revision } = store;
    if (revision === this.#revision) return;
    const isStale = (key: string) => this.#versions.get(key) !== store.get(key)?.version;
    const stale = [...new Set([...this.#versions.keys(), ...store.keys().filter(isFilePiece)])].filter(isStale);
    for (const keys of batchesOf(stale, piecesAtOnce)) {
      const pieces = keys.flatMap((key) => store.text(key) ?? []);
      index.replace(
        keys,
        pieces.map(({ key, version, path, text }) => ({
          id: key,
          version: String(version),
          text: () => ({ title: basename(path), body: text }),
        })),
      );
      for (const key of keys) this.#versions.delete(key);
      for (const { key, version } of pieces) this.#versions.set(key, version);
      await nextRound();
    }
    this.#revision = revision;
  }
}
