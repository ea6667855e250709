import { compareAccounts } from '../../../../common/models/accounts/account-order.ts';
import { usableNow } from '../../../../common/models/accounts/blocked.ts';
import { paidFallbackAllowed, paidUseCause } from '../../../../common/models/accounts/paid-use.ts';
import type { PaidUseCause } from '../../../../common/models/accounts/paid-use-texts.ts';
import { windowScope } from '../../../../common/models/accounts/usage-windows.ts';
import { engineKindOf, staysNearby } from '../../../../common/models/providers.ts';
import type { Account } from '../../../../common/records/account.ts';
import type { CatalogModel } from '../../../../common/records/catalog-model.ts';
import { accountServes } from '../../../../common/records/catalog-model.ts';
import type { Services } from '../../../services.ts';
import type { ModelOrder } from '../../catalog/catalog-index.ts';
import { accountsKeyOf } from '../../catalog/catalog-index.ts';
import type { AccountTerms } from './account-terms.ts';
import { accountTerms, workPlan } from './account-terms.ts';
import { accountsFor } from './accounts-for.ts';
import type { Entry } from './candidate-pool.ts';

/** Accounts that can run a model, best first, with what the first one does to the model's score. */
export interface Payer extends AccountTerms {
  account: Account;
  accounts: Account[];
}

/** How the accounts of one model stand right now. */
interface Standing {
  /** Usable now, whatever it would cost. */
  healthy: Account[];
  /** Of those, the ones that may run under the paid-use rule. */
  now?: Payer;
  locked: { account: Account; cause: PaidUseCause }[];
  /** As it would be if no account were resting, signed out or excluded. */
  rested?: Payer;
  /** Some window counts for certain models only, so the standing holds for this one alone. */
  scoped: boolean;
}

interface AccessFacts {
  accounts: readonly Account[];
  allowPaid: boolean;
  now: number;
  exclude?: readonly string[];
  workPlan?: string;
  /** Only models that stay nearby. */
  nearby?: boolean;
}

const noStanding: Standing = { healthy: [], locked: [], scoped: false };

/**
 * Which accounts may run which model, for one route. The paid-use rule enters the router here and nowhere else.
 * Most models share their accounts with many others, so the answer is worked out once for each set of accounts.
 */
export class AccountAccess {
  readonly accounts: readonly Account[];
  readonly now: number;
  readonly exclude: readonly string[];
  readonly #byAccounts = new Map<string, Standing>();
  readonly #byModel = new Map<CatalogModel, Standing>();

  constructor(private readonly facts: AccessFacts) {
    const accounts = facts.nearby ? facts.accounts.filter(staysNearby) : facts.accounts;
    this.accounts = accounts.filter(({ provider }) => engineKindOf(provider));
    this.now = facts.now;
    this.exclude = facts.exclude ?? [];
  }

  /** Some account or model that was asked about is resting, signed out or excluded. */
  get missesAny(): boolean {
    const standings = [...this.#byAccounts.values(), ...this.#byModel.values()];
    return this.exclude.length > 0 || standings.some(({ now, rested }) => now !== rested);
  }

  /** Some account has it, and words may go there. */
  isOffered({ available, caps }: CatalogModel): boolean {
    return available && !(this.facts.nearby && caps.passedOn);
  }

  isConnected(model: CatalogModel): boolean {
    return this.isOffered(model) && !this.exclude.includes(model.id);
  }

  /** Now, or once its accounts are back. */
  mayRun(model: CatalogModel): boolean {
    return this.isOffered(model) && this.standing(model).rested !== undefined;
  }

  /** The switched-on accounts that offer the model, in whatever state. */
  enabledFor(model: CatalogModel): Account[] {
    return this.accounts.filter((account) => account.enabled && accountServes(account, model));
  }

  healthy(model: CatalogModel): Account[] {
    return this.#connected(model).healthy;
  }

  accountsFor(model: CatalogModel): Account[] {
    return this.#connected(model).now?.accounts ?? [];
  }

  /** The accounts that only the paid-use rule holds back. */
  lockedFor(model: CatalogModel): Standing['locked'] {
    return this.#connected(model).locked;
  }

  /** The model on the accounts that may run it now; of those, on the given ones only. */
  entryOf(model: CatalogModel, onlyIds?: readonly string[]): Entry | undefined {
    const accounts = this.accountsFor(model).filter(({ id }) => !onlyIds || onlyIds.includes(id));
    const payer = this.#payer(accounts, model);
    return payer && { model, payer };
  }

  standing(model: CatalogModel, accountsKey = accountsKeyOf(model)): Standing {
    const shared = this.#byAccounts.get(accountsKey) ?? this.#byModel.get(model);
    if (shared) return shared;
    const standing = this.#workOut(model);
    if (standing.scoped) this.#byModel.set(model, standing);
    else this.#byAccounts.set(accountsKey, standing);
    return standing;
  }

  /** Where a name means several models: those that can run come first, the one on the best account leading. */
  readonly byUsableAccount: ModelOrder = (a, b) => {
    const bestOf = (model: CatalogModel) =>
      this.accountsFor(model)[0] ?? this.#inOrder(this.enabledFor(model), model)[0];
    const isBehind = (model: CatalogModel) => Number(this.accountsFor(model).length === 0);
    const [first, second] = [bestOf(a), bestOf(b)];
    const byAccount =
      first && second ? compareAccounts(first, second, this.now, a.model) : Number(!first) - Number(!second);
    return isBehind(a) - isBehind(b) || byAccount;
  };

  #connected(model: CatalogModel): Standing {
    return this.isConnected(model) ? this.standing(model) : noStanding;
  }

  #workOut(model: CatalogModel): Standing {
    const enabled = this.#inOrder(this.enabledFor(model), model);
    const healthy = enabled.filter(
      (account) => usableNow(account, this.now, model.model) && !this.exclude.includes(account.id),
    );
    const allowed: Account[] = [];
    const locked: Standing['locked'] = [];
    for (const account of healthy) {
      const cause = this.facts.allowPaid ? undefined : paidUseCause(account, this.now, model.model);
      if (cause) locked.push({ account, cause });
      else allowed.push(account);
    }
    const now = this.#payer(allowed, model);
    const rested = enabled.filter((account) => this.facts.allowPaid || mayRunFree(account, this.now, model));
    return {
      healthy,
      now,
      locked,
      rested: rested[0] === now?.account ? now : this.#payer(rested, model),
      scoped: enabled.some(({ limits }) => limits?.windows.some(({ name }) => windowScope(name))),
    };
  }

  #inOrder(accounts: Account[], { model }: CatalogModel): Account[] {
    return accounts.sort((a, b) => compareAccounts(a, b, this.now, model));
  }

  #payer(accounts: Account[], { model }: CatalogModel): Payer | undefined {
    const [account] = accounts;
    if (!account) return undefined;
    const { costFactor, bonus } = accountTerms(account, this.now, model, this.facts.workPlan);
    return { account, accounts, costFactor, bonus };
  }
}

/** The account costs nothing extra, if not now then once its quota is back. */
export function mayRunFree(account: Account, now: number, { model }: CatalogModel): boolean {
  const cause = paidUseCause(account, now, model);
  return !account.credits && cause !== 'pay_per_use' && cause !== 'unclassified';
}

/**
 * For whoever asks about models outside a route. `forWork`: the company's work plan counts, as for a turn. `agentId`: only
 * what that agent may work on.
 */
export function accountAccess(
  services: Pick<Services, 'clock' | 'kv' | 'settings' | 'agents' | 'accounts'>,
  { forWork = false, agentId }: { forWork?: boolean; agentId?: string } = {},
): AccountAccess {
  const { routing } = services.settings.get();
  const accounts = accountsFor(services, agentId);
  return new AccountAccess({
    accounts,
    allowPaid: paidFallbackAllowed({ routing }),
    now: services.clock.now(),
    workPlan: forWork ? workPlan(routing, accounts) : undefined,
  });
}
