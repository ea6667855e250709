import { basename, posix } from 'node:path';
import { batchesOf } from '../../../../common/batches.ts';
import { clamp } from '../../../../common/clamp.ts';
import { dropUndefined } from '../../../../common/columns.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { resolveRealPath } from '../../../../machine/files/real-path.ts';
import { nextRound } from '../../../../machine/next-round.ts';
import type { AgentInTurn } from '../../../models/home/home-notes.ts';
import type { Services } from '../../../services.ts';
import { SimilarWorkIndex } from '../../../tasks/similar/similar-work-index.ts';
import { readsUnasked } from '../../finder/note-reader.ts';
import { type FoundWords, plainWords } from '../../words/note-facts.ts';
import type { RankedHit } from '../blend-hits.ts';
import type { EmbeddingQueue } from '../embedding-queue.ts';
import { isKeyUnder, type MeaningDoc } from '../meaning-doc.ts';
import type { VectorStore } from '../vector-store.ts';
import { type AddOptions, type AddResult, addPaths } from './add-paths.ts';
import {
  absolutePlace,
  fileVersion,
  isFilePiece,
  lookAt,
  pieceNumber,
  placeKey,
  storedPieceKeys,
} from './place-keys.ts';

const snippetChars = 320;
const changedNote = 'Some of these files changed since vector.embed read them; vector.embed reads them again.';
const piecesAtOnce = 50;

export interface IndexDeps {
  services: Services;
  store: VectorStore;
  meaning: EmbeddingQueue;
  redact(text: string): string;
}

export interface FileSearch {
  query: string;
  in: readonly string[];
  k?: number;
  /** All agents share one index; each finds in it only what it may read without asking. */
  reader: AgentInTurn | undefined;
}

export interface FileHit {
  path: string;
  chunk: number;
  lines?: [from: number, to: number];
  snippet: FoundWords;
  score: number;
}

export interface FileHits {
  hits: FileHit[];
  searched: { places: string[]; embeddedFiles: number };
  note?: string;
}

export function hitLimit(k = 8): number {
  return clamp(Math.trunc(k), 1, 50);
}

/** The files that agents added, found by their words and their meaning. */
export class VectorIndex {
  readonly #words: FileWordIndex;

  constructor(private readonly deps: IndexDeps) {
    this.#words = new FileWordIndex(deps.store);
  }

  add(paths: readonly string[], options: AddOptions = {}): Promise<AddResult> {
    return addPaths(this.deps, paths, options);
  }

  async search({ query, k, reader, in: given }: FileSearch): Promise<FileHits> {
    const { services, meaning } = this.deps;
    const places = given.map((place) => place.trim()).filter(Boolean);
    const unusable = places.filter((place) => !absolutePlace(place));
    const paths = places.flatMap((place) => absolutePlace(place) ?? []).map((path) => resolveRealPath(path));
    const closed = paths.filter((path) => !readsUnasked(services, reader, path));
    const docs = this.#candidates(paths, closed, reader);
    const searched = { places, embeddedFiles: docs.filter(({ key }) => key.endsWith('#0')).length };
    const answer = (hits: FileHit[], ...more: (string | false | undefined)[]): FileHits => {
      const notes = [
        unusable.length > 0 && `Not a place: ${unusable.join(', ')} – use absolute paths, "memory/…" or "catalog".`,
        closed.length > 0 && `Under ${closed.join(', ')} I find only what I may read without asking.`,
        ...more,
      ];
      return dropUndefined({ hits, searched, note: notes.filter(Boolean).join(' ') || undefined });
    };
    if (docs.length === 0)
      return answer([], `Nothing added under ${places.join(', ')} – vector.embed adds files and folders.`);

    const limit = hitLimit(k);
    const keys = new Set(docs.map(({ key }) => key));
    const words = await this.#words.search(query, Math.max(3 * limit, 30), (key) => keys.has(key));
    const ranking = await meaning.rank({ query, limit, words, docs });
    const { hits, hasChanged } = await this.#hitsOf(ranking.hits, reader);
    return answer(hits, meaning.available() && ranking.note, hasChanged && changedNote);
  }

  /** What lies in an open folder is open, so the gate is asked only under a closed place, and once for each folder. */
  #candidates(paths: string[], closed: string[], reader?: AgentInTurn): MeaningDoc[] {
    const { services, store } = this.deps;
    const openKeys = paths.filter((path) => !closed.includes(path)).map((path) => placeKey(path));
    const closedKeys = closed.map((path) => placeKey(path));
    const verdicts = new Map<string, boolean>();
    const isOpen = (folder: string) => {
      if (!verdicts.has(folder)) verdicts.set(folder, readsUnasked(services, reader, folder));
      return verdicts.get(folder);
    };
    const isUnder = (key: string, prefixes: string[]) => prefixes.some((prefix) => isKeyUnder(key, prefix));
    return store
      .keys()
      .filter((key) => isUnder(key, openKeys) || (isUnder(key, closedKeys) && isOpen(posix.dirname(key))))
      .map((key) => ({ key, version: store.get(key)?.version ?? 0 }));
  }

  async #hitsOf(ranked: RankedHit[], reader?: AgentInTurn): Promise<{ hits: FileHit[]; hasChanged: boolean }> {
    const { services, store, redact } = this.deps;
    const hits: FileHit[] = [];
    let hasChanged = false;
    for (const { key, score } of ranked) {
      const piece = store.text(key);
      if (!piece || !readsUnasked(services, reader, piece.path)) continue;
      const { path, lines, text, version } = piece;
      const facts = await lookAt(path);
      if (facts === 'gone' || (facts !== 'unreachable' && !facts.isFile())) {
        store.remove(storedPieceKeys(store, path));
        continue;
      }
      hasChanged ||= facts !== 'unreachable' && fileVersion(facts) !== version;
      const snippet = plainWords(firstChars(redact(text), snippetChars));
      hits.push(dropUndefined({ path, chunk: pieceNumber(key), lines, snippet, score }));
    }
    return { hits, hasChanged };
  }
}

/** The words of the stored pieces of files. */
class FileWordIndex {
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
