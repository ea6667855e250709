import { Held } from '../../../common/held.ts';
import { asNumber, asObject } from '../../../common/json.ts';
import { accountReady } from '../../../common/models/accounts/blocked.ts';
import { isCliProvider } from '../../../common/models/coding-agents.ts';
import { isLocalAccount } from '../../../common/models/providers.ts';
import type { Account } from '../../../common/records/account.ts';
import type { CatalogModel } from '../../../common/records/catalog-model.ts';
import { hourMs, minuteMs, secondMs } from '../../../common/time/durations.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { keyTwins } from '../accounts/keys/key-twins.ts';
import { maskKeys } from '../accounts/keys/mask-keys.ts';
import { refusalOfModel } from '../http/refused-model.ts';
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
import { RefusedModels } from './refused-models.ts';
import { watchCatalogSources } from './watch-catalog-sources.ts';

const leastRefreshGapMs = 10 * minuteMs;
const relistMs = 6 * hourMs;
const debounceMs = 1500;

const leastLookGapMs = 15 * secondMs;

/** `full`: list every account. Every run ends with a rebuild. */
interface CatalogWork {
  full: boolean;
  accountIds: Set<string>;
}

/**
 * The one list of models that the router and the tools choose from. Nothing is read before its first use. What it holds of an
 * account ends with a refusal that contradicts it, a change to the account, and whoever looks at it; after six hours it is
 * read anew in any case.
 */
export class ModelCatalog {
  readonly #store: CatalogStore;
  readonly #listings: AccountListings;
  readonly #refused: RefusedModels;
  readonly #stopper = new AbortController();
  /** Servers tell nobody that their models have changed. */
  readonly #looks: Record<'all' | 'local', Held<void>>;
  #priors?: ModelPriors;
  #index?: CatalogIndex;
  #pending?: CatalogWork;
  #running?: CatalogWork;
  #draining?: Promise<void>;
  #fetchingFeeds = false;
  #debounce?: NodeJS.Timeout;
  #relisting?: NodeJS.Timeout;
  #asking?: NodeJS.Timeout;
  #stopWatching?: () => void;

  /** `feeds`: fetch list prices and newer priors once a day. */
  constructor(
    private readonly services: Services,
    private readonly options: { feeds: boolean },
  ) {
    this.#store = new CatalogStore(services);
    this.#refused = new RefusedModels(services.clock);
    this.#listings = new AccountListings(services, this.#store, this.#refused, this.#stopper.signal);
    const until = { told: 'nobody tells', maxAgeMs: leastLookGapMs, now: () => services.clock.now() } as const;
    this.#looks = {
      all: new Held(() => this.#look(() => true), until),
      local: new Held(() => this.#look(isLocalAccount), until),
    };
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

  /** For whoever is about to choose: asks those accounts that answer at once. `local` ones cost nothing. */
  look(which: 'all' | 'local'): Promise<void> {
    return this.#looks[which].get();
  }

  /**
   * Whoever calls a model tells its failures here. Where the account's service refuses the model, though its list offers
   * it, the account is left out for that model alone, and the list read anew.
   */
  hearRefusal(account: Account, model: string, failure: unknown): void {
    const { details, retryAfterMs } = asObject(failure);
    const refusal = refusalOfModel({ details: asObject(details) });
    if (!refusal || this.#stopper.signal.aborted) return;
    const why = maskKeys(this.services, refusal);
    for (const refused of [account, ...keyTwins(this.services, account)]) {
      this.#refused.add(refused, model, why, asNumber(retryAfterMs));
      this.#collect().accountIds.add(refused.id);
    }
    this.services.log.info('model refused', { account: account.id, model, why });
    this.#rebuild();
    void this.flush();
  }

  /** The person asks for it again: what was refused may be allowed by now, and what was gone be back. */
  askAgain(accountId?: string): void {
    for (const look of Object.values(this.#looks)) look.end();
    if (this.#refused.forget(accountId)) this.#rebuild();
  }

  /** Lists every account anew; unless forced, at most every ten minutes. Never fails. */
  async refresh({ force = false } = {}): Promise<void> {
    if (this.#stopper.signal.aborted) return;
    if (force) this.#refused.forget();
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
      replaced: (id) => void this.#refused.forget(id),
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
    clearTimeout(this.#asking);
    this.#pending = undefined;
  }

  #look(isMeant: (account: Account) => boolean): Promise<void> {
    const { accounts } = this.services;
    for (const account of accounts.list()) {
      if (!account.enabled || isCliProvider(account.provider) || !isMeant(account)) continue;
      if (accountReady(account)) this.#collect().accountIds.add(account.id);
      // Once it has models, its good check has it listed.
      else if (account.state === 'error') accounts.startCheck(account.id);
    }
    return this.flush();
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
    this.#armAsking();
    const models = buildCatalog(this.services, this.#listings.all(), this.#knowledge(), this.#refused);
    if (JSON.stringify(models) === JSON.stringify(this.index().models)) return;
    this.#store.replaceModels(models);
    this.#index = new CatalogIndex(models);
    this.services.bus.emit('models.updated', this.list());
  }

  /** A model whose refusal is over is offered again without waiting for another change. */
  #armAsking(): void {
    clearTimeout(this.#asking);
    const { nextEnd } = this.#refused;
    if (nextEnd === undefined) return;
    const rebuild = () => guarded(this.services.log, 'catalog rebuild failed', () => this.#rebuild());
    this.#asking = setTimeout(rebuild, nextEnd - this.services.clock.now()).unref();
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
