import { randomUUID } from 'node:crypto';
import { attempt } from '../../../common/attempt.ts';
import { dropUndefined } from '../../../common/columns.ts';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { newId } from '../../../common/ids.ts';
import { defaultLabel, typedLabel } from '../../../common/models/accounts/account-labels.ts';
import { engineAccounts } from '../../../common/models/accounts/account-order.ts';
import { mergeUsage } from '../../../common/models/accounts/merge-usage.ts';
import {
  type CliProvider,
  type InstallableCli,
  isAcpProvider,
  isCliProvider,
  ownHomeProvider,
} from '../../../common/models/coding-agents.ts';
import {
  type AccountProvider,
  type EngineKind,
  isAccountProvider,
  providerName,
} from '../../../common/models/providers.ts';
import { serverBaseUrl } from '../../../common/models/server-base-url.ts';
import {
  type Account,
  type AccountHold,
  type AddedAccount,
  type ResetOutcome,
  resetOutcomes,
  type UsageLimits,
  type UsageSummary,
} from '../../../common/records/account.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { AcpLauncher } from '../../engines/acp/launch/acp-launcher.ts';
import type { Services } from '../../services.ts';
import { engineOf } from './account-engine.ts';
import { AccountStore } from './account-store.ts';
import { AccountChecker } from './checks/account-checker.ts';
import { checkAccount } from './checks/check-account.ts';
import { CheckReadings } from './checks/check-readings.ts';
import { DismissedLogins } from './detection/dismissed-logins.ts';
import { FoundLogins } from './detection/found-logins.ts';
import { serverKey } from './detection/login-keys.ts';
import { CliInstaller } from './installs/cli-installer.ts';
import { apiKeyAccountFields } from './keys/api-key-account-fields.ts';
import { EndpointTests } from './keys/endpoint-tests.ts';
import { envKey } from './keys/env-key.ts';
import { watchKeyAccounts } from './keys/key-accounts-watch.ts';
import { readKey, removeOwnKey } from './keys/key-secrets.ts';
import { ProviderEntries } from './keys/provider-entries.ts';
import { keyEnded } from './keys/watch-key.ts';
import { removeAccount } from './remove-account.ts';
import { AcpSignIns } from './sign-ins/acp-sign-ins.ts';
import { CliSignIn } from './sign-ins/cli/cli-sign-in.ts';
import { CliAccounts } from './sign-ins/homes/cli-accounts.ts';
import { keepTwinsMerged } from './sign-ins/merge-twins.ts';
import { SignOuts } from './sign-ins/sign-outs.ts';
import { type AccountPatch, updateAccount } from './update-account.ts';

const unconfirmedText = 'Codex did not confirm the reset. Try again – this attempt is never used twice.';
const unknownAnswerText =
  'Codex answered the reset in a way Tamsel does not know. Check the limits before trying again.';

type Needs = Pick<
  Services,
  | 'clock'
  | 'log'
  | 'paths'
  | 'host'
  | 'outside'
  | 'db'
  | 'kv'
  | 'bus'
  | 'settings'
  | 'sync'
  | 'secrets'
  | 'supervisor'
  | 'finder'
  | 'notifications'
  | 'accounts'
  | 'apps'
  | 'computer'
  | 'engines'
>;

/** The company's model accounts. Every change is saved here, and so announced once. */
export class AccountsService {
  readonly store: AccountStore;
  readonly dismissed: DismissedLogins;
  readonly monitor: AccountChecker;
  readonly readings: CheckReadings;
  readonly acpLauncher: AcpLauncher;
  readonly entries = new ProviderEntries(this);
  readonly found = new FoundLogins(this);
  readonly signIns = signInParts(this);
  readonly signOuts = new SignOuts(this);
  /** Of each account that became part of another one, which that is. */
  readonly twinOf = new Map<string, string>();
  readonly #tests = new EndpointTests(this);
  readonly #stops: (() => void)[];
  disposed = false;

  constructor(
    readonly services: Needs,
    readonly demo: boolean,
  ) {
    this.store = new AccountStore(services.db, services.log);
    this.dismissed = new DismissedLogins(services);
    this.monitor = new AccountChecker(this, services);
    this.readings = new CheckReadings(services);
    this.acpLauncher = new AcpLauncher(services);
    for (const { id } of this.list()) this.signIns.homes.place(id);
    this.#stops = [this.entries.follow(), keepTwinsMerged(this), watchKeyAccounts(this)];
  }

  list(): Account[] {
    return this.store.list();
  }

  get(id: string): Account | undefined {
    return this.store.get(id);
  }

  require(id: string): Account {
    const account = this.get(id);
    if (!account) throw new OstrelError('not_found', 'This account does not exist.');
    return account;
  }

  /** The account that has the login of this one now: a sign-in may turn out to be one that is here already. */
  holder(id: string): Account | undefined {
    const kept = this.twinOf.get(id);
    return this.get(id) ?? (kept ? this.holder(kept) : undefined);
  }

  /** The accounts of an engine that can run the model now, best first. */
  candidates(engine: EngineKind | 'fake', model?: string): Account[] {
    return engineAccounts(this.list(), engine, this.services.clock.now(), model);
  }

  /** The key for a model call to the server that `asked` names: no other gets it, also when the account has moved there since. */
  async apiKey(asked: Pick<Account, 'id' | 'provider' | 'baseUrl'>): Promise<string | undefined> {
    const account = this.get(asked.id);
    if (!account) return this.#tests.key(asked.id);
    if (account.provider !== asked.provider || serverOf(account) !== serverOf(asked)) throw keyEnded('changed');
    if (account.auth === 'env') return envKey(account, this.services.outside.env);
    return account.secretId ? readKey(this.services, account.secretId) : undefined;
  }

  /** A new record that is not stored yet. */
  blank(provider: AccountProvider, fields: Partial<Account> = {}): Account {
    const createdAt = this.services.clock.now();
    return {
      id: newId('acc', createdAt),
      provider,
      label: providerName(provider),
      auth: 'none',
      state: 'unknown',
      priority: this.list().filter((account) => account.provider === provider).length,
      enabled: true,
      detected: false,
      createdAt,
      ...dropUndefined<Partial<Account>>(fields),
    };
  }

  save(account: Account): Account {
    const { db, bus } = this.services;
    const checkMessage = account.state === 'error' ? account.checkMessage : undefined;
    this.signIns.homes.note(account);
    const stored = this.store.save(dropUndefined({ ...account, checkMessage }));
    db.afterCommit(() => bus.emit('account.upserted', stored));
    return stored;
  }

  add(fields: NewAccount, options: { away?: boolean } = {}) {
    return addAccount(this, fields, options.away);
  }

  update(id: string, patch: AccountPatch): Account {
    return updateAccount(this, id, patch);
  }

  /** `synced`: the removal was made on a linked PC. */
  remove(id: string, options: { synced?: boolean } = {}): Promise<void> {
    return removeAccount(this, this.require(id), options.synced);
  }

  test(provider: AccountProvider, baseUrl?: string, apiKey?: string): Promise<{ models: string[] }> {
    return this.#tests.run(provider, baseUrl, apiKey);
  }

  async login(id: string, options: { page?: boolean; away?: boolean } = {}) {
    const account = this.require(id);
    return isAcpProvider(account.provider) ? this.signIns.acp.login(account) : this.signIns.cli.login(account, options);
  }

  async loginCode(id: string, code: string) {
    return this.signIns.cli.loginCode(this.require(id), code);
  }

  logout(id: string): Promise<void> {
    return this.signOuts.logout(id);
  }

  async install(provider: InstallableCli): Promise<void> {
    await this.signIns.installer.install(provider);
  }

  async useReset(id: string, creditId?: string) {
    return this.signIns.resets.use(this.require(id).id, creditId);
  }

  async detect(force = false) {
    await this.signIns.cli.recheck();
    return this.found.detect(force);
  }

  /** One check, past the monitor's queue. Gives the account as it is afterwards. */
  check(id: string, background = false, details = false): Promise<Account | undefined> {
    return checkAccount(this, id, { background, details });
  }

  /** For an account that was just made or changed; the outcome arrives as an event. */
  startCheck(id: string): void {
    void guardedAsync(this.services.log, 'account check failed', () => this.check(id), { account: id });
  }

  checkNow(id: string): Promise<void> {
    return this.monitor.checkNow(id);
  }

  async usage(refresh = false): Promise<UsageSummary[]> {
    if (refresh) await this.monitor.refreshAll();
    else this.monitor.activity(true);
    return this.monitor.publish();
  }

  /** The person asks for it again, or gave it another key: whatever it rested for may be over. */
  tryAgain(id: string): void {
    const account = this.#markable(id);
    if (!account?.enabled || account.state === 'ok') return;
    this.endRest(id);
    this.startCheck(id);
  }

  /** A limit that the provider gave for a day may be raised by the person a minute later. */
  endRest(id: string): void {
    const account = this.#markable(id);
    if (account?.enabled && account.state === 'cooling') {
      this.#mark({ ...account, state: 'unknown', coolingUntil: undefined });
    }
  }

  /** A rest that was reckoned from a clock that was ahead by so much ends that much sooner. */
  clockSetBack(ms: number): void {
    const now = this.services.clock.now();
    for (const account of this.list()) {
      const { coolingUntil = 0 } = account;
      if (coolingUntil > now) this.#mark({ ...account, coolingUntil: Math.max(now, coolingUntil - ms) });
    }
  }

  markLimited(id: string, until: number, { reading, hold }: { reading?: UsageLimits; hold?: AccountHold } = {}): void {
    const account = this.#markable(id);
    if (!account?.enabled) return;
    const limits = reading ? mergeUsage(account.limits, reading) : account.limits;
    this.#mark({ ...account, state: 'cooling', coolingUntil: until, limits, hold: hold ?? account.hold });
  }

  /** Says whether the account changed. */
  markUnavailable(id: string, state: 'needs_login' | 'error' | 'unreachable'): boolean {
    const account = this.#markable(id);
    if (!account?.enabled || account.state === state) return false;
    if (state === 'needs_login' && (this.signOuts.retaking.has(id) || this.signOuts.retake(account))) return false;
    return this.#mark({ ...account, state, coolingUntil: state === 'unreachable' ? undefined : account.coolingUntil });
  }

  /** A payment problem switches the account off; lifting it does not switch it on. Says whether the account changed. */
  setHold(id: string, hold?: AccountHold): boolean {
    const account = this.#markable(id);
    if (!account) return false;
    if (hold) return account.enabled && this.#mark({ ...account, enabled: false, state: 'disabled', hold });
    return !!account.hold && this.#mark({ ...account, hold: undefined });
  }

  updateLimits(id: string, reading: UsageLimits): void {
    const account = this.#markable(id);
    if (!account) return;
    const rested = account.state === 'cooling' && (account.coolingUntil ?? 0) <= this.services.clock.now();
    const limits = mergeUsage(account.limits, reading);
    this.#mark(rested ? { ...account, limits, state: 'ok', coolingUntil: undefined } : { ...account, limits });
  }

  async dispose(): Promise<void> {
    this.disposed = true;
    for (const stop of this.#stops.splice(0)) stop();
    this.signIns.acp.dispose();
    await this.signIns.cli.dispose();
  }

  #markable(id: string): Account | undefined {
    return this.disposed ? undefined : this.get(id);
  }

  #mark(account: Account): true {
    this.save(account);
    this.monitor.publish();
    return true;
  }
}

/** Everything about signing coding CLIs in. */
function signInParts(accounts: AccountsService) {
  return {
    homes: new CliAccounts(accounts),
    cli: new CliSignIn(accounts),
    acp: new AcpSignIns(accounts),
    installer: new CliInstaller(accounts),
    resets: new PlanResets(accounts),
  };
}

interface ResetAttempt {
  key: string;
  creditId?: string;
  /** That may have arrived. */
  sends: number;
}

/**
 * Redeems the banked resets of a ChatGPT plan. An attempt without an answer keeps its key, also past a restart, so no retry
 * spends twice.
 */
class PlanResets {
  constructor(private readonly accounts: AccountsService) {}

  async use(id: string, creditId?: string): Promise<ResetOutcome> {
    const { services } = this.accounts;
    const account = this.accounts.require(id);
    if (account.provider !== 'codex' || account.auth !== 'cli') throwBadRequest('Only a ChatGPT plan has resets.');
    if (!account.enabled) throwBadRequest('Turn this account on first.');
    const engine = engineOf(services, 'codex');
    if (!engine?.consumeReset) throw new OstrelError('unavailable', 'Codex is not available.');

    const attempt = this.#open(id) ?? { key: randomUUID(), creditId, sends: 0 };
    const { key } = attempt;
    this.#keep(id, { ...attempt, sends: attempt.sends + 1 });
    await services.db.onDisk();
    const answer = await engine.consumeReset(account, key, attempt.creditId).catch((error: unknown) => {
      const neverSent = error instanceof OstrelError && error.code === 'unavailable';
      if (!neverSent) throw new OstrelError('unknown_effect', unconfirmedText, { cause: error });
      const open = this.#open(id);
      if (open?.key === key) this.#keep(id, { ...open, sends: open.sends - 1 });
      throw error;
    });
    if (this.#open(id)?.key === key) this.forget(id);
    await guardedAsync(services.log, 'account check failed', () => this.accounts.checkNow(id), { account: id });
    const outcome = resetOutcomes.find((known) => known === answer);
    if (!outcome) throw new OstrelError('internal', unknownAnswerText);
    return outcome;
  }

  forget(id: string): void {
    this.accounts.services.kv.delete('accounts', `reset:${id}`);
  }

  #open(id: string): ResetAttempt | undefined {
    return this.accounts.services.kv.get<ResetAttempt>('accounts', `reset:${id}`);
  }

  #keep(id: string, attempt: ResetAttempt): void {
    const { kv, clock } = this.accounts.services;
    if (attempt.sends === 0) this.forget(id);
    else kv.set('accounts', `reset:${id}`, attempt, clock.now());
  }
}

export interface NewAccount {
  provider: string;
  label?: string;
  /** A typed key, or the handle of a stored one. */
  apiKey?: string;
  baseUrl?: string;
  envVar?: string;
  /** The login found on this PC is added again. */
  detected?: boolean;
  demoEngine?: boolean;
  ownServer?: boolean;
}

async function addAccount(accounts: AccountsService, given: NewAccount, away?: boolean): Promise<AddedAccount> {
  const { provider, envVar, demoEngine } = given;
  if (!isAccountProvider(provider)) throwBadRequest('Choose a supported provider.');
  if (given.detected) return accounts.found.addAgain(provider);
  const typed = typedLabel(given.label) || undefined;
  const label = typed ?? defaultLabel(provider, accounts.list());
  if (isCliProvider(provider) && !envVar) return addPlanLogin(accounts, provider, typed, label, away);

  const fields = await apiKeyAccountFields(accounts.services, { ...given, provider, label });
  const sameVariable = accounts.list().find((a) => a.auth === 'env' && a.provider === provider && a.envVar === envVar);
  if (fields.auth === 'env' && sameVariable) return sameVariable;
  if (fields.auth === 'local' && fields.baseUrl) accounts.dismissed.restore([serverKey(provider, fields.baseUrl)]);

  if (fields.auth === 'env' || demoEngine) {
    const account = accounts.save(accounts.blank(provider, { ...fields, label, detected: true }));
    accounts.startCheck(account.id);
    return account;
  }
  try {
    const account = accounts.entries.add({ ...fields, provider, label });
    const { ownServer } = given;
    return ownServer === undefined ? account : updateAccount(accounts, account.id, { ownServer });
  } catch (error) {
    removeOwnKey(accounts.services, fields.secretId);
    throw error;
  }
}

async function addPlanLogin(
  { signIns }: AccountsService,
  provider: CliProvider,
  typed: string | undefined,
  label: string,
  away?: boolean,
): Promise<AddedAccount> {
  await signIns.installer.ensure(provider);
  return ownHomeProvider(provider) ? signIns.homes.add(provider, typed, label, away) : signIns.acp.add(provider, label);
}

/** However its address is written. */
function serverOf(account: Pick<Account, 'provider' | 'baseUrl'>): string | undefined {
  return attempt(() => serverBaseUrl(account)) ?? account.baseUrl;
}
