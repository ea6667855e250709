import { attempt } from '../../../common/attempt.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import type { Log } from '../../../machine/log/log.ts';
import { blendHits, type RankedHit } from './blend-hits.ts';
import { type Embedder, type EmbedPurpose, withTimeout } from './embedder.ts';
import { isKeyUnder, type MeaningDoc, type Piece } from './meaning-doc.ts';
import { int8Score, quantizeInt8 } from './vector-math.ts';
import type { VectorStore } from './vector-store.ts';

export const noEmbedderNote =
  'No embedding model is chosen (Settings › Models › Embeddings), so these hits are ranked by their words alone.';
const loadingNote =
  'The embedding model is still loading or downloading, so these hits are ranked by their words alone this time.';

const batchWaitMs = minuteMs;
const pauseMs: Record<EmbedPurpose, number> = { query: minuteMs, document: 5 * minuteMs };
const maxTries = 3;

interface QueueDeps {
  store: VectorStore;
  /** The embedder that is chosen now. */
  embedder(): Embedder | undefined;
  clock: Clock;
  log: Log;
  redact(text: string): string;
  queryWaitMs?: number;
}

export interface RankRequest {
  query: string;
  limit: number;
  /** The caller's hits by words, best first. */
  words: readonly RankedHit[];
  /** All candidates. */
  docs: readonly MeaningDoc[];
}

export interface Ranking {
  hits: RankedHit[];
  /** Why meaning took no part. */
  note?: string;
}

/** Makes the vectors that searches miss, in the background and one batch at a time, and ranks by those it has. */
export class EmbeddingQueue {
  readonly #waiting = new Map<string, MeaningDoc>();
  readonly #failed = new FailedTexts();
  /** A pause belongs to the embedder that failed: one chosen in its place is asked at once. */
  readonly #pauses: Partial<Record<EmbedPurpose, { embedder: Embedder; until: number }>> = {};
  #drain?: Promise<void>;
  #stopped = false;

  constructor(private readonly deps: QueueDeps) {}

  available(): boolean {
    return this.#chosen() !== undefined;
  }

  async rank({ query, limit, words, docs }: RankRequest): Promise<Ranking> {
    const byWords = (note: string) => ({ hits: words.slice(0, Math.max(1, limit)), note });
    const embedder = this.#chosen();
    if (!embedder) return byWords(noEmbedderNote);
    // Each of thousands is looked up once; only those that lacked a vector are looked up again after the wait.
    const held = docs.map((doc) => this.#vectorOf(doc, embedder));
    this.#need(
      docs.filter((_, at) => !held[at]),
      embedder,
    );
    const wanted = await this.#queryVector(query, embedder);
    if (!wanted) return byWords(loadingNote);

    const meanings: RankedHit[] = [];
    docs.forEach((doc, at) => {
      const vector = held[at] ?? this.#vectorOf(doc, embedder);
      if (vector) meanings.push({ key: doc.key, score: int8Score(wanted, vector) });
    });
    return { hits: blendHits(words, meanings, limit) };
  }

  /** Queues those that lack a vector, and says how many texts wait now. */
  need(docs: readonly MeaningDoc[]): number {
    const embedder = this.#chosen();
    return embedder ? this.#need(docs, embedder) : 0;
  }

  waiting(key: string): boolean {
    return this.#waiting.has(key);
  }

  /** A text that still waits goes too, or its turn would store and send it. */
  forget(prefix: string): void {
    for (const key of this.#waiting.keys()) if (isKeyUnder(key, prefix)) this.#waiting.delete(key);
    this.deps.store.removeUnder(prefix);
  }

  async settled(maxMs?: number): Promise<void> {
    if (this.#drain) await (maxMs === undefined ? this.#drain : waitAtMost(maxMs, this.#drain));
  }

  stop(): void {
    this.#stopped = true;
    this.#waiting.clear();
  }

  #need(docs: readonly MeaningDoc[], embedder: Embedder): number {
    if (this.#stopped) return 0;
    for (const doc of docs) {
      if (this.#vectorOf(doc, embedder) || this.#failed.isGivenUp(doc, embedder.id)) continue;
      if (doc.stored || this.deps.store.get(doc.key)?.version === doc.version) this.#waiting.set(doc.key, doc);
    }
    if (this.#waiting.size > 0 && !this.#isPaused('document', embedder)) {
      this.#drain ??= this.#embedWaiting()
        .catch((error) => this.deps.log.warn('the embedding queue stopped', { error }))
        .finally(() => (this.#drain = undefined));
    }
    return this.#waiting.size;
  }

  async #embedWaiting(): Promise<void> {
    while (this.#waiting.size > 0) {
      const embedder = this.#chosen();
      if (!embedder || this.#isPaused('document', embedder)) return;
      await this.#embedBatch(this.#nextBatch(embedder), embedder);
    }
  }

  #nextBatch({ id, batch }: Embedder): MeaningDoc[] {
    const docs: MeaningDoc[] = [];
    for (const doc of this.#waiting.values()) {
      if (this.#failed.goesAlone(doc, id)) return docs.length > 0 ? docs : [doc];
      if (docs.push(doc) >= batch) break;
    }
    return docs;
  }

  async #embedBatch(docs: MeaningDoc[], embedder: Embedder): Promise<void> {
    const { store, redact, log } = this.deps;
    const pieces = this.#storedPieces(docs);
    // A secret may have been saved since the text was stored.
    const texts = pieces.map(({ text }) => (embedder.remote ? redact(text) : text));
    let vectors: Float32Array[] = [];
    try {
      if (texts.length > 0) vectors = await withTimeout(embedder.embed(texts, 'document'), batchWaitMs);
    } catch (error) {
      if (this.#stopped) return;
      this.#pause('document', embedder);
      this.#putLast(docs, embedder);
      return log.warn('embedding failed; the queue waits', { error });
    }
    if (this.#stopped) return;
    store.together(() => {
      for (const [at, { key, version }] of pieces.entries()) {
        const vector = vectors[at];
        if (vector) store.setVector(key, version, embedder.id, quantizeInt8(vector));
      }
    });
    if (texts.length > 0) this.#failed.answered(docs);
    for (const { key, version } of docs) if (this.#waiting.get(key)?.version === version) this.#waiting.delete(key);
  }

  /** A text is masked and stored when its turn comes: doing so for thousands at once would hold up every other call. */
  #storedPieces(docs: MeaningDoc[]): Piece[] {
    const { store, redact } = this.deps;
    const fresh = docs.flatMap((doc) => (store.get(doc.key)?.version === doc.version ? [] : (doc.stored?.() ?? [])));
    store.put(fresh.map((piece) => ({ ...piece, text: redact(piece.text) })));
    return docs.flatMap(({ key }) => store.text(key) ?? []);
  }

  #putLast(docs: MeaningDoc[], { id }: Embedder): void {
    this.#failed.failed(docs, id);
    for (const { key } of docs) {
      const doc = this.#waiting.get(key);
      this.#waiting.delete(key);
      if (doc && !this.#failed.isGivenUp(doc, id)) this.#waiting.set(key, doc);
    }
  }

  async #queryVector(query: string, embedder: Embedder): Promise<Float32Array | undefined> {
    if (this.#isPaused('query', embedder)) return undefined;
    const { redact, queryWaitMs = 5 * secondMs } = this.deps;
    const answer = embedder.embed([embedder.remote ? redact(query) : query], 'query');
    const [vector] = await withTimeout(answer, queryWaitMs).catch(() => []);
    if (vector) this.#failed.answered();
    else this.#pause('query', embedder);
    return vector;
  }

  #vectorOf({ key, version }: MeaningDoc, { id }: Embedder): Int8Array | undefined {
    const held = this.deps.store.get(key);
    return held?.version === version && held.model === id ? held.vector : undefined;
  }

  #chosen(): Embedder | undefined {
    return attempt(() => this.deps.embedder());
  }

  #pause(purpose: EmbedPurpose, embedder: Embedder): void {
    this.#pauses[purpose] = { embedder, until: this.deps.clock.now() + pauseMs[purpose] };
  }

  #isPaused(purpose: EmbedPurpose, embedder: Embedder): boolean {
    const pause = this.#pauses[purpose];
    return pause?.embedder === embedder && this.deps.clock.now() < pause.until;
  }
}

interface Failure {
  version: number;
  model: string;
  tries: number;
  /** How many answers the model had given by then. */
  answers: number;
}

/** The texts that were in a failed batch. One of them may be a text that the model always refuses. */
class FailedTexts {
  readonly #failures = new Map<string, Failure>();
  #answers = 0;

  /** The model answered a call, for these keys if any. */
  answered(docs: readonly MeaningDoc[] = []): void {
    this.#answers++;
    for (const { key } of docs) this.#failures.delete(key);
  }

  /** A try counts against a text only when it went alone, and the model has answered something else since the last. */
  failed(docs: readonly MeaningDoc[], model: string): void {
    for (const doc of docs) {
      const last = this.#of(doc, model);
      const counts = last !== undefined && last.answers < this.#answers;
      const tries = (last?.tries ?? 0) + Number(counts);
      this.#failures.set(doc.key, { version: doc.version, model, tries, answers: this.#answers });
    }
  }

  goesAlone(doc: MeaningDoc, model: string): boolean {
    return this.#of(doc, model) !== undefined;
  }

  /** Until its text or the model changes. */
  isGivenUp(doc: MeaningDoc, model: string): boolean {
    return (this.#of(doc, model)?.tries ?? 0) >= maxTries;
  }

  #of({ key, version }: MeaningDoc, model: string): Failure | undefined {
    const failure = this.#failures.get(key);
    return failure?.version === version && failure.model === model ? failure : undefined;
  }
}
