import { assertPaidUseAllowed } from '../../../common/models/accounts/paid-use.ts';
import type { ModelEndpoint } from '../../models/uses/embedding-route.ts';
import { embeddingRoute } from '../../models/uses/embedding-route.ts';
import { modelFetch } from '../../net/outgoing/model-fetch.ts';
import type { Services } from '../../services.ts';
import type { Embedder } from './embedder.ts';
import { LocalEmbedder } from './local/local-embedder.ts';
import { EmbeddingSpend } from './remote/embedding-spend.ts';
import { RemoteEmbedder } from './remote/remote-embedder.ts';

/** Follows the setting `routing.embeddings`, the accounts and the paid-use rule, anew at every use. */
export class Embedders {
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
    const key = [route.accountId, route.baseUrl, route.model].join('|');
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
    return new RemoteEmbedder({
      provider,
      baseUrl,
      model,
      remote: !local,
      sendDimensions: !local,
      fetch: modelFetch(outside),
      signal: this.#released.signal,
      apiKey: () => accounts.apiKey(accountId),
      beforeDispatch: () =>
        assertPaidUseAllowed(settings, accounts.require(accountId), 'embedding call', { now: clock.now() }),
      onUsage: (usage) => this.#spend.add(route, usage),
    });
  }
}
