import { errorText } from '../../../common/errors.ts';
import { accountReady } from '../../../common/models/accounts/blocked.ts';
import { isCliProvider } from '../../../common/models/coding-agents.ts';
import type { Account } from '../../../common/records/account.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import type { Services } from '../../services.ts';
import { engineOf } from '../accounts/account-engine.ts';
import type { CatalogStore } from './catalog-store.ts';
import type { OfferedModel } from './entries/listing.ts';
import { cleanListing } from './entries/listing.ts';
import type { RefusedModels } from './refused-models.ts';

const retryAfterMs = 10 * minuteMs;

/** Asks accounts for their models, and keeps each one's last good answer. */
export class AccountListings {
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
    const mayTry = failedAt === undefined || this.services.clock.now() - failedAt >= retryAfterMs;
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
