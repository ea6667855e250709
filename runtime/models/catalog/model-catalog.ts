import { errorText } from '../../../common/errors.ts';
import { Held } from '../../../common/held.ts';
import { asNumber, asObject } from '../../../common/json.ts';
import { accountReady, isOutOfReach } from '../../../common/models/accounts/blocked.ts';
import { isCliProvider } from '../../../common/models/coding-agents.ts';
import { isLocalAccount, isMediaProvider } from '../../../common/models/providers.ts';
import type { Account } from '../../../common/records/account.ts';
import type { CatalogModel } from '../../../common/records/catalog-model.ts';
import { hourMs, minuteMs, secondMs } from '../../../common/time/durations.ts';
import { timerDelay } from '../../../common/time/timers.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { engineIdOf, engineOf } from '../accounts/account-engine.ts';
import { keyTwins } from '../accounts/keys/key-twins.ts';
import { maskKeys } from '../accounts/keys/mask-keys.ts';
import { refusalOfModel } from '../http/refused-model.ts';
import { CatalogIndex } from './catalog-index.ts';
import { catalogOrder } from './catalog-order.ts';
import { CatalogStore } from './catalog-store.ts';
import { describeModel, entryFromListing, type ModelKnowledge } from './entries/catalog-entry.ts';
import { cleanListing, type OfferedModel } from './entries/listing.ts';
import { mediaModels } from './entries/media-models.ts';
import { withNamedModels } from './entries/named-models.ts';
import { listPrices, refreshListPrices } from './prices.ts';
import { ModelPriors } from './priors/model-priors.ts';
import { adoptStoredPriors, refreshModelPriors } from './priors/priors-feed.ts';
import { RefusedModels } from './refused-models.ts';
import { watchCatalogSources } from './watch-catalog-sources.ts';

const leastRefreshGapMs = 10 * minuteMs;
const relistMs = 6 * hourMs;
const debounceMs = 1500;
const leastLookGapMs = 15 * secondMs;
const retryAfterMs = 10 * minuteMs;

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
    const isFresh = Math.abs(this.services.clock.now() - (this.#store.refreshedAt() ?? -Infinity)) < leastRefreshGapMs;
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
    this.#asking = setTimeout(rebuild, timerDelay(nextEnd, this.services.clock.now())).unref();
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

/** One model for each connection and name. Accounts of a provider without an entry in the settings are one connection. */
function buildCatalog(
  { accounts, engines, settings }: Services,
  listings: ReadonlyMap<string, OfferedModel[]>,
  knowledge: ModelKnowledge,
  refused: Pick<RefusedModels, 'why'>,
): CatalogModel[] {
  const { providers = {}, routing } = settings.get();
  const models = new Map<string, CatalogModel>();
  for (const account of accounts.list()) {
    const { provider } = account;
    const isMedia = isMediaProvider(provider);
    const engine = isMedia || provider === 'decision-api' ? 'compatible' : engineIdOf({ engines }, provider);
    if (!engine) continue;
    const entry = Object.hasOwn(providers, account.id) ? providers[account.id] : undefined;
    const connection = { id: entry ? account.id : provider, provider, engine };
    const listing = isMedia ? mediaListing(provider) : (listings.get(account.id) ?? []);

    for (const listed of entry ? withNamedModels(listing, account, entry, routing) : listing) {
      const model = models.get(`${connection.id}:${listed.model}`) ?? entryFromListing(connection, listed, knowledge);
      // A connection called "openai" may lead elsewhere than the provider of that name; one id has one provider.
      if (model.provider !== provider) continue;
      models.set(model.id, model);
      model.accounts.push(account.id);
      const why = refused.why(account.id, model.model);
      if (why) model.refused = { ...model.refused, [account.id]: why };
      // Work waits for one that is out of reach, as for any short pause.
      else model.available ||= accountReady(account) || isOutOfReach(account);
    }
  }
  return catalogOrder([...models.values()]);
}

function mediaListing(provider: string): OfferedModel[] {
  return mediaModels
    .filter((row) => row.provider === provider)
    .map(({ model, name }) => ({ model, name, efforts: [] }));
}

/** Asks accounts for their models, and keeps each one's last good answer. */
class AccountListings {
  #listings?: Map<string, OfferedModel[]>;
  readonly #failedAt = new Map<string, number>();

  constructor(
    private readonly services: Services,
    private readonly store: CatalogStore,
    private readonly refused: RefusedModels,
    private readonly stopped: AbortSignal,
  ) {}

  /** By account. */
  all(): Map<string, OfferedModel[]> {
    this.#listings ??= this.store.listings(this.store.models());
    return this.#listings;
  }

  lacksListing(accountId: string): boolean {
    const failedAt = this.#failedAt.get(accountId);
    const mayTry = failedAt === undefined || Math.abs(this.services.clock.now() - failedAt) >= retryAfterMs;
    return mayTry && !this.store.hasListing(accountId);
  }

  forget(accountId: string): void {
    this.#failedAt.delete(accountId);
    this.refused.forget(accountId);
    this.all().delete(accountId);
    this.store.removeListing(accountId);
  }

  /** Coding CLIs are heavy programs: they are started one after another. */
  async relist(isWanted: (accountId: string) => boolean): Promise<void> {
    const accounts = this.services.accounts.list();
    for (const id of this.all().keys()) if (!accounts.some((account) => account.id === id)) this.forget(id);
    const wanted = accounts.filter((account) => isWanted(account.id) && accountReady(account));
    const isCli = ({ provider }: Account) => isCliProvider(provider);
    await Promise.all(wanted.filter((account) => !isCli(account)).map((account) => this.#list(account, 15 * secondMs)));
    for (const account of wanted.filter(isCli)) await this.#list(account, 45 * secondMs);
  }

  async #list(account: Account, timeoutMs: number): Promise<void> {
    const { clock, log } = this.services;
    const engine = engineOf(this.services, account.provider);
    if (!engine || this.stopped.aborted) return;
    try {
      const answer = engine.listModels(account);
      if (!(await waitAtMost(timeoutMs, answer))) throw new Error('model list timed out');
      const models = cleanListing(await answer);
      if (this.stopped.aborted) return;
      this.all().set(account.id, models);
      this.store.saveListing(account.id, models);
      this.#failedAt.delete(account.id);
      this.refused.listed(account.id, models);
      // An account that offers nothing is not "Connected".
      if (models.length === 0 && account.state === 'ok') this.services.accounts.startCheck(account.id);
    } catch (error) {
      this.#failedAt.set(account.id, clock.now());
      if (this.stopped.aborted) return;
      log.warn('model list failed', { account: account.id, provider: account.provider, error: errorText(error) });
    }
  }
}
