import type { CatalogModel } from '../../../common/records/catalog-model.ts';
import { hourMs, minuteMs } from '../../../common/time/durations.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { AccountListings } from './account-listings.ts';
import { buildCatalog } from './build-catalog.ts';
import { CatalogIndex } from './catalog-index.ts';
import { catalogOrder } from './catalog-order.ts';
import { CatalogStore } from './catalog-store.ts';
import type { ModelKnowledge } from './entries/catalog-entry.ts';
import { describeModel } from './entries/catalog-entry.ts';
import { listPrices, refreshListPrices } from './prices.ts';
import { ModelPriors } from './priors/model-priors.ts';
import { adoptStoredPriors, refreshModelPriors } from './priors/priors-feed.ts';
import { watchCatalogSources } from './watch-catalog-sources.ts';

const leastRefreshGapMs = 10 * minuteMs;
const relistMs = 6 * hourMs;
const debounceMs = 1500;

/** `full`: list every account. Every run ends with a rebuild. */
interface CatalogWork {
  full: boolean;
  accountIds: Set<string>;
}

/** The one list of models that the router and the tools choose from. Nothing is read before its first use. */
export class ModelCatalog {
  readonly #store: CatalogStore;
  readonly #listings: AccountListings;
  readonly #stopper = new AbortController();
  #priors?: ModelPriors;
  #index?: CatalogIndex;
  #pending?: CatalogWork;
  #running?: CatalogWork;
  #draining?: Promise<void>;
  #fetchingFeeds = false;
  #debounce?: NodeJS.Timeout;
  #relisting?: NodeJS.Timeout;
  #stopWatching?: () => void;

  /** `feeds`: fetch list prices and newer priors once a day. */
  constructor(
    private readonly services: Services,
    private readonly options: { feeds: boolean },
  ) {
    this.#store = new CatalogStore(services);
    this.#listings = new AccountListings(services, this.#store, this.#stopper.signal);
  }

  get priors(): ModelPriors {
    if (!this.#priors) {
      this.#priors = ModelPriors.shipped(this.services.paths.resources, this.services.log);
      adoptStoredPriors(this.services.kv, this.#priors);
    }
    return this.#priors;
  }

  /** The catalog as it is now, with its look-ups by loose name. */
  index(): CatalogIndex {
    if (!this.#index) {
      const knowledge = this.#knowledge();
      this.#index = new CatalogIndex(
        catalogOrder(this.#store.models().map((model) => describeModel(model, knowledge))),
      );
    }
    return this.#index;
  }

  list(): CatalogModel[] {
    return [...this.index().models];
  }

  /** By id, or else by "<provider>:<model>". */
  get(id: string): CatalogModel | undefined {
    return this.index().get(id);
  }

  status(): { models: number; available: number; refreshedAt?: number } {
    const { models, available } = this.index();
    return { models: models.length, available: available.length, refreshedAt: this.#store.refreshedAt() };
  }

  /** Lists every account anew; unless forced, at most every ten minutes. Never fails. */
  async refresh({ force = false } = {}): Promise<void> {
    if (this.#stopper.signal.aborted) return;
    const isFresh = this.services.clock.now() - (this.#store.refreshedAt() ?? -Infinity) < leastRefreshGapMs;
    if (this.#running?.full || (isFresh && !force)) return this.#draining;
    this.#collect().full = true;
    return this.flush();
  }

  /** Does at once what changes to accounts and settings have scheduled. */
  async flush(): Promise<void> {
    clearTimeout(this.#debounce);
    this.#debounce = undefined;
    if (this.#pending) this.#draining ??= this.#drain();
    return this.#draining;
  }

  start(): void {
    if (this.#stopWatching) return;
    this.#stopWatching = watchCatalogSources(this.services, {
      lacksListing: (id) => this.#listings.lacksListing(id),
      list: (id) => this.#schedule().accountIds.add(id),
      forget: (id) => this.#listings.forget(id),
      rebuild: () => this.#schedule(),
    });
    this.#relisting = setInterval(() => void this.refresh(), relistMs).unref();
  }

  /** What is still on its way writes nothing more. */
  stop(): void {
    this.#stopper.abort();
    this.#stopWatching?.();
    clearInterval(this.#relisting);
    clearTimeout(this.#debounce);
    this.#pending = undefined;
  }

  #collect(): CatalogWork {
    this.#pending ??= { full: false, accountIds: new Set() };
    return this.#pending;
  }

  #schedule(): CatalogWork {
    this.#debounce ??= setTimeout(() => void this.flush(), debounceMs).unref();
    return this.#collect();
  }

  async #drain(): Promise<void> {
    while (this.#pending) {
      const work = this.#pending;
      [this.#running, this.#pending] = [work, undefined];
      await guardedAsync(this.services.log, 'catalog refresh failed', () => this.#run(work));
    }
    [this.#running, this.#draining] = [undefined, undefined];
  }

  async #run({ full, accountIds }: CatalogWork): Promise<void> {
    await this.#listings.relist((id) => full || accountIds.has(id));
    if (this.#stopper.signal.aborted) return;
    this.#rebuild();
    if (!full) return;
    this.#store.markRefreshed();
    void guardedAsync(this.services.log, 'model list prices skipped', () => this.#refreshFeeds());
  }

  #rebuild(): void {
    const models = buildCatalog(this.services, this.#listings.all(), this.#knowledge());
    if (JSON.stringify(models) === JSON.stringify(this.index().models)) return;
    this.#store.replaceModels(models);
    this.#index = new CatalogIndex(models);
    this.services.bus.emit('models.updated', this.list());
  }

  async #refreshFeeds(): Promise<void> {
    if (!this.options.feeds || !this.#stopWatching || this.#fetchingFeeds) return;
    const { signal } = this.#stopper;
    this.#fetchingFeeds = true;
    try {
      const fetches = [
        refreshListPrices(this.services, signal),
        refreshModelPriors(this.services, this.priors, signal),
      ];
      if ((await Promise.all(fetches)).includes(true) && !signal.aborted) this.#rebuild();
    } finally {
      this.#fetchingFeeds = false;
    }
  }

  #knowledge(): ModelKnowledge {
    return { priors: this.priors, prices: listPrices(this.services.kv) };
  }
}
