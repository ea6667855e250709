import { dropUndefined } from '../../../../common/columns.ts';
import { OstrelError, throwBadRequest } from '../../../../common/errors.ts';
import { defaultLabel } from '../../../../common/models/accounts/account-labels.ts';
import { onDefaultLogin } from '../../../../common/models/accounts/default-login.ts';
import { isCliProvider } from '../../../../common/models/coding-agents.ts';
import { type AccountProvider, isPlanProvider, providerName } from '../../../../common/models/providers.ts';
import type { Account } from '../../../../common/records/account.ts';
import type { DetectedCli, DetectionReport, LoginOffer } from '../../../../common/records/detection-report.ts';
import { pathKey } from '../../../../machine/files/path-keys.ts';
import type { AccountsService } from '../accounts-service.ts';
import { envKey } from '../keys/env-key.ts';
import { isSameLogin, type LoginIdentity } from '../sign-ins/homes/login-files.ts';
import type { SharedHome } from '../sign-ins/homes/shared-homes.ts';
import { defaultLoginKey, dismissKeysOf, homeKey, loginKey, matchesLogin, serverKey } from './login-keys.ts';
import { type Scan, scanThisPc } from './scan-this-pc.ts';

const notOffered = 'That sign-in is not offered any more.';

/** What this PC already has. Plan logins are only offered: the person takes or declines each. */
export class FoundLogins {
  #last: Scan | undefined;
  #scanning: Promise<Scan> | undefined;

  constructor(private readonly accounts: AccountsService) {}

  async detect(force = false): Promise<DetectionReport> {
    if (this.#last && !force && !isStale(this.#last)) return this.#report(this.#last);
    this.#scanning ??= this.#scan().finally(() => {
      this.#scanning = undefined;
    });
    const scan = await this.#scanning;
    return this.accounts.disposed ? { ...scan, found: [] } : this.#report(scan);
  }

  lastDetection(): DetectionReport | undefined {
    return this.#last && this.#report(this.#last);
  }

  async useFound(key: string, { thisPcOnly }: { thisPcOnly?: boolean } = {}): Promise<Account> {
    const offer = await this.#offer(key);
    if (!offer) {
      const using = this.accounts
        .list()
        .find((account) => account.auth === 'cli' && dismissKeysOf(account).includes(key));
      if (using) return using;
      throw new OstrelError('not_found', notOffered);
    }
    this.#restore(key, offer.provider, this.#identityOf(offer));
    const fields = { auth: 'cli', thisPcOnly: thisPcOnly || undefined } as const;
    return offer.where === 'this-pc' ? this.#takeDefault(offer.provider, fields) : this.#takeShared(key, fields);
  }

  async declineFound(key: string): Promise<void> {
    const offer = await this.#offer(key);
    if (!offer) throw new OstrelError('not_found', notOffered);
    const { email, who } = this.#identityOf(offer);
    this.accounts.dismissed.decline(email ? [key, loginKey(offer.provider, email, who)] : [key]);
  }

  async addAgain(provider: AccountProvider): Promise<Account> {
    if (!isCliProvider(provider)) throwBadRequest('Only a sign-in found on this PC can be added again.');
    this.#restore(defaultLoginKey(provider), provider, this.#defaultLogin(provider));
    const signedIn = (scan?: Scan) => scan?.clis.some((cli) => cli.provider === provider && cli.loggedIn);
    if (!signedIn(this.#last) && !signedIn(await this.detect(true))) {
      throw new OstrelError('not_found', `No ${providerName(provider)} sign-in was found on this PC.`);
    }
    return this.#takeDefault(provider, { auth: 'cli' });
  }

  async #scan(): Promise<Scan> {
    const { demo, services } = this.accounts;
    if (demo) this.#last = { clis: [], localServers: [], envKeys: [], checkedAt: services.clock.now() };
    else {
      this.#last = await scanThisPc(this.accounts);
      if (!this.accounts.disposed) takeOnScan(this.accounts, this.#last);
    }
    return this.#last;
  }

  #report(scan: Scan): DetectionReport {
    const known = { accounts: this.accounts.list(), dismissed: this.accounts.dismissed.keys() };
    const marked = <Entry>(entry: Entry, key: string) =>
      known.dismissed.includes(key) ? { ...entry, dismissed: true } : entry;
    return {
      ...scan,
      clis: scan.clis.map((cli) => marked(cli, defaultLoginKey(cli.provider))),
      localServers: scan.localServers.map((server) => marked(server, serverKey(server.provider, server.baseUrl))),
      found: [
        ...thisPcOffers(scan.clis, (provider) => this.#defaultLogin(provider), known),
        ...otherCompanyOffers(this.#shared(), known),
      ],
    };
  }

  async #offer(key: string): Promise<LoginOffer | undefined> {
    return (await this.detect()).found.find((offer) => offer.key === key);
  }

  #defaultLogin(provider: string): LoginIdentity {
    return this.accounts.signIns.homes.held({ provider });
  }

  #shared(): SharedHome[] {
    return this.accounts.demo ? [] : this.accounts.signIns.homes.shared();
  }

  #sharedLogin(key: string): SharedHome | undefined {
    return this.#shared().find(({ provider, home }) => homeKey(provider, home) === key);
  }

  #identityOf({ key, provider, where }: LoginOffer): LoginIdentity {
    return where === 'this-pc' ? this.#defaultLogin(provider) : (this.#sharedLogin(key) ?? {});
  }

  #restore(key: string, provider: string, identity: LoginIdentity): void {
    const { dismissed } = this.accounts;
    dismissed.restore([key, ...dismissed.keys().filter((stored) => matchesLogin(stored, provider, identity))]);
  }

  #takeDefault(provider: AccountProvider, fields: Partial<Account>): Account {
    const { accounts } = this;
    const existing = defaultLoginAccount(accounts.list(), provider);
    if (existing) return existing;
    const label = defaultLabel(provider, accounts.list());
    const blank = accounts.blank(provider, { ...fields, label, state: 'ok', detected: true });
    const account = accounts.save(provider === 'codex' ? accounts.signIns.homes.found(blank) : blank);
    if (isPlanProvider(provider)) accounts.monitor.checkOnce(account.id);
    return account;
  }

  #takeShared(key: string, fields: Partial<Account>): Account {
    const { accounts } = this;
    const login = this.#sharedLogin(key);
    if (!login) throw new OstrelError('not_found', 'That sign-in is not on this PC any more.');
    const existing = accounts.list().find((account) => holdsHome(account, login));
    if (existing) return existing;
    const { provider, id, home, email, who } = login;
    const label = defaultLabel(provider, accounts.list());
    const account = accounts.save(accounts.blank(provider, { ...fields, id, home, email, who, label }));
    accounts.monitor.checkOnce(id);
    return account;
  }
}

/** A plan's CLI that gave no answer last time may give one now. */
function isStale({ clis }: Scan): boolean {
  return clis.some(({ provider, path, loggedIn }) => isPlanProvider(provider) && path && loggedIn === undefined);
}

interface Known {
  accounts: Account[];
  dismissed: string[];
}

function defaultLoginAccount(accounts: Account[], provider: string): Account | undefined {
  return accounts.find((account) => account.provider === provider && onDefaultLogin(account));
}

function holdsHome(account: Account, { id, home }: SharedHome): boolean {
  return account.id === id || (!!account.home && pathKey(account.home) === pathKey(home));
}

/** The PC's own logins that are no account yet. */
function thisPcOffers(
  clis: DetectedCli[],
  identityOf: (provider: string) => LoginIdentity,
  { accounts, dismissed }: Known,
): LoginOffer[] {
  return clis.flatMap(({ provider, loggedIn }) => {
    const key = defaultLoginKey(provider);
    if (!loggedIn || dismissed.includes(key) || defaultLoginAccount(accounts, provider)) return [];
    const identity = identityOf(provider);
    const declined = dismissed.some((stored) => matchesLogin(stored, provider, identity)) || undefined;
    return dropUndefined<LoginOffer>({ key, provider, where: 'this-pc', email: identity.email, declined });
  });
}

/** The logins that other companies on this PC made; several homes of one login make one offer. */
export function otherCompanyOffers(shared: SharedHome[], { accounts, dismissed }: Known): LoginOffer[] {
  const isRemoved = ({ provider, home }: SharedHome) => dismissed.includes(homeKey(provider, home));
  const isDeclined = (login: SharedHome) =>
    isRemoved(login) || dismissed.some((key) => matchesLogin(key, login.provider, login));
  const groups: [SharedHome, ...SharedHome[]][] = [];
  for (const login of shared) {
    if (login.signedIn === false || accounts.some((a) => holdsHome(a, login) || isSamePlan(a, login))) continue;
    const group = groups.find(([first]) => isSamePlan(first, login));
    if (group) group.push(login);
    else groups.push([login]);
  }
  return groups.map((group) => {
    const { provider, home, email } = group.find(isRemoved) ?? group[0];
    const declined = group.some(isDeclined) || undefined;
    return dropUndefined<LoginOffer>({
      key: homeKey(provider, home),
      provider,
      where: 'other-company',
      email,
      declined,
    });
  });
}

function isSamePlan(a: Pick<Account, 'provider' | 'email' | 'who'>, b: SharedHome): boolean {
  return a.provider === b.provider && isSameLogin(a, b);
}

/** Takes on what costs nothing and needs no choice: local servers, and a fresh look at accounts that changed. */
function takeOnScan(accounts: AccountsService, scan: Scan): void {
  const dismissed = accounts.dismissed.keys();
  for (const { provider, baseUrl } of scan.localServers) {
    const all = accounts.list();
    if (dismissed.includes(serverKey(provider, baseUrl))) continue;
    if (all.some((account) => account.provider === provider && account.baseUrl === baseUrl)) continue;
    const label = defaultLabel(provider, all);
    accounts.save(accounts.blank(provider, { label, auth: 'local', baseUrl, state: 'ok', detected: true }));
  }
  for (const account of accounts.list().filter(({ enabled }) => enabled)) {
    if (account.auth === 'env') followVariable(accounts, account);
    else if (cliChanged(account, scan)) accounts.monitor.checkOnce(account.id);
  }
}

function cliChanged(account: Account, { clis }: Scan): boolean {
  const cli = clis.find(({ provider, path }) => provider === account.provider && path);
  if (!cli) return false;
  return account.state === 'error' || (onDefaultLogin(account) && cli.loggedIn === (account.state === 'needs_login'));
}

function followVariable(accounts: AccountsService, account: Account): void {
  const hasKey = envKey(account, accounts.services.outside.env) !== undefined;
  if (account.state !== 'needs_login' && !hasKey) accounts.save({ ...account, state: 'needs_login' });
  else if (account.state === 'needs_login' && hasKey) accounts.monitor.checkOnce(account.id);
}
