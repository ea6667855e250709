import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { assertPaidUseAllowed } from '../../../common/models/accounts/paid-use.ts';
import { guarded } from '../../../machine/log/log.ts';
import { embeddingRoute, type ModelEndpoint } from '../../models/uses/embedding-route.ts';
import { modelFetch } from '../../net/outgoing/model-fetch.ts';
import type { Services } from '../../services.ts';
import { maskText } from '../../tools/pipeline/masking.ts';
import type { Embedder } from './embedder.ts';
import { EmbeddingQueue, type Ranking, type RankRequest } from './embedding-queue.ts';
import type { AddOptions, AddResult } from './files/add-paths.ts';
import { type FileHits, type FileSearch, VectorIndex } from './files/vector-index.ts';
import { LocalEmbedder } from './local/local-embedder.ts';
import { EmbeddingSpend } from './remote/embedding-spend.ts';
import { RemoteEmbedder } from './remote/remote-embedder.ts';
import { VectorStore } from './vector-store.ts';

/** The runtime's one way to search by meaning: for notes, for the catalog and for the files that agents added. */
export class VectorService {
  readonly #embedders: Embedders;
  readonly #store: VectorStore;
  readonly #queue: EmbeddingQueue;
  readonly #index: VectorIndex;
  #goneNotesForgotten = false;

  constructor(private readonly services: Services) {
    const { db, clock, log } = services;
    const redact = (text: string) => maskText(services, text);
    const store = new VectorStore(db, clock);
    this.#store = store;
    this.#embedders = new Embedders(services);
    this.#queue = new EmbeddingQueue({ store, clock, log, redact, embedder: () => this.#embedders.chosen() });
    this.#index = new VectorIndex({ services, store, meaning: this.#queue, redact });
  }

  /** Whether an embedding model is chosen and may be used now. */
  available(): boolean {
    return this.#queue.available();
  }

  /** Whether this PC can run the local model. */
  localPossible(): boolean {
    return this.#embedders.local.possible();
  }

  /** Blends the caller's word hits with the meaning of its documents. It waits for the model five seconds at most. */
  rank(request: RankRequest): Promise<Ranking> {
    if (!this.#goneNotesForgotten) {
      this.#goneNotesForgotten = true;
      guarded(this.services.log, 'stored texts of gone notes not forgotten', () => this.#forgetGoneNotes());
    }
    return this.#queue.rank(request);
  }

  /** Adds files and folders, given by absolute paths, to what `search` finds. */
  embed(paths: readonly string[], options?: AddOptions): Promise<AddResult> {
    return this.#index.add(paths, options);
  }

  search(request: FileSearch): Promise<FileHits> {
    return this.#index.search(request);
  }

  /** The version of the text that is stored under the key. */
  storedVersion(key: string): number | undefined {
    return this.#store.get(key)?.version;
  }

  /** Drops the texts and vectors under a key such as "memory/company/a.md". */
  forget(prefix: string): void {
    this.#queue.forget(prefix);
  }

  settled(maxMs?: number): Promise<void> {
    return this.#queue.settled(maxMs);
  }

  stats(): { workers: number; bytes: number } {
    return { workers: this.#embedders.local.workers(), bytes: this.#store.bytes() };
  }

  /** The process must not exit before this is through: the local model's library would abort it. */
  stop(): Promise<void> {
    this.#queue.stop();
    return this.#embedders.release();
  }

  /** Notes that were deleted while the app was closed. */
  #forgetGoneNotes(): void {
    const isGone = (key: string) => /^memory\/.*\.md$/is.test(key) && !existsSync(join(this.services.paths.data, key));
    this.#store.remove(this.#store.keys().filter(isGone));
  }
}

/** Follows the setting `routing.embeddings`, the accounts and the paid-use rule, anew at every use. */
class Embedders {
  readonly local: LocalEmbedder;
  readonly #spend: EmbeddingSpend;
  readonly #released = new AbortController();
  #remote?: { key: string; embedder: RemoteEmbedder };

  constructor(private readonly services: Services) {
    const { paths, outside, clock } = services;
    this.local = new LocalEmbedder({ dataDir: paths.data, outside, clock });
    this.#spend = new EmbeddingSpend(services);
  }

  chosen(): Embedder | undefined {
    const route = embeddingRoute(this.services, true);
    if (!route) return undefined;
    if (route.kind === 'local') return this.local.possible() ? this.local : undefined;
    const key = [route.accountId, route.provider, route.baseUrl, route.model].join('|');
    if (this.#remote?.key !== key) this.#remote = { key, embedder: this.#remoteFor(route) };
    return this.#remote.embedder;
  }

  release(): Promise<void> {
    this.#released.abort();
    this.#spend.flush();
    return this.local.stop();
  }

  #remoteFor(route: ModelEndpoint): RemoteEmbedder {
    const { accounts, settings, clock, outside } = this.services;
    const { accountId, provider, baseUrl, model, local } = route;
    const account = accounts.require(accountId);
    return new RemoteEmbedder({
      provider,
      baseUrl,
      model,
      remote: !local,
      sendDimensions: !local,
      fetch: modelFetch(outside),
      signal: this.#released.signal,
      apiKey: () => accounts.apiKey(account),
      beforeDispatch: () =>
        assertPaidUseAllowed(settings, accounts.require(accountId), 'embedding call', { now: clock.now() }),
      onUsage: (usage) => this.#spend.add(route, usage),
    });
  }
}
