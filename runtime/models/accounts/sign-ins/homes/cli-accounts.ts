import { existsSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../../../common/attempt.ts';
import { dropUndefined } from '../../../../../common/columns.ts';
import { type CliProvider, ownHomeProvider } from '../../../../../common/models/coding-agents.ts';
import type { Account, AddedAccount } from '../../../../../common/records/account.ts';
import { samePath } from '../../../../../machine/files/path-keys.ts';
import { pathWithin } from '../../../../../machine/files/real-path.ts';
import { accountsDirs } from '../../../../storage/data-paths.ts';
import type { AccountsService } from '../../accounts-service.ts';
import { homeLogin, writeHomeLogin } from './home-login.ts';
import { cliConfigDir, defaultCliHome, type LoginPlace, loginFiles } from './home-places.ts';
import {
  compareLogins,
  copyNewerLogin,
  type HeldLogin,
  heldLogin,
  isSurelySame,
  type LoginIdentity,
  sameEmail,
} from './login-files.ts';
import { type SharedHome, sharedHomes } from './shared-homes.ts';

/** Holds the signed-out marks of the accounts that have no home to keep theirs in. */
const signedOutNamespace = 'accounts.signed-out';

/** The folders in which the coding CLIs keep each account's login. */
export class CliAccounts {
  /** The address that each home is known to tell, with whose login it is. */
  readonly #noted = new Map<string, string>();

  constructor(private readonly accounts: AccountsService) {}

  async add(
    provider: CliProvider,
    label: string | undefined,
    defaultLabel: string,
    away?: boolean,
  ): Promise<AddedAccount> {
    const { accounts } = this;
    const account =
      accounts.list().find((a) => a.provider === provider && this.#isUnfinished(a)) ??
      this.#make(provider, defaultLabel);
    if (label && label !== account.label) accounts.save({ ...account, label });
    const { url, code, paste } = await accounts.login(account.id, { page: true, away });
    return {
      ...(accounts.holder(account.id) ?? accounts.require(account.id)),
      ...(url && dropUndefined<Partial<AddedAccount>>({ signInUrl: url, code, paste })),
    };
  }

  /** Gives the PC's own Codex login a home: one that another company made for the same login, or a new one. */
  found(account: Account): Account {
    if (account.provider !== 'codex' || account.home) return account;
    const own = this.held({ provider: 'codex' });
    const used = this.accounts.list().flatMap(({ home }) => home ?? []);
    const shared = this.ofOtherCompany(
      { ...own, provider: 'codex' },
      (home) => !used.some((one) => samePath(one, home)),
    );
    const home = shared?.home ?? this.#homeFor(account);
    if (!this.#take(home)) attempt(() => makeHome(home));
    return { ...account, home, detected: true };
  }

  /**
   * The programs refuse a home that isn't there. A new account of another PC has none yet, and a company that was brought here
   * names those of the PC that it came from.
   */
  place(id: string): void {
    const account = this.accounts.get(id);
    if (account?.auth !== 'cli' || !account.home || existsSync(account.home)) return;
    const { provider, home } = account;
    const folders = accountsDirs(this.accounts.services.paths);
    const isOfThisPc = folders.some((folder) => pathWithin(folder, home));
    const own = folders.map((folder) => join(folder, provider, id));
    const place = isOfThisPc ? home : (own.find((folder) => existsSync(folder)) ?? this.#homeFor(account));
    attempt(() => makeHome(place));
    if (place !== home) this.accounts.save({ ...account, home: place });
  }

  /** Copies the PC's newer Codex login into the account's home, and says whether it did. */
  retake({ provider, detected, home, email, who }: Account): boolean {
    if (provider !== 'codex' || !detected || !home) return false;
    const isOthers = compareLogins({ email, who, at: 0 }, this.held({ provider })) === 'other';
    return !isOthers && this.#take(home);
  }

  /** Keeps whose login it is in the home, where other companies read it. */
  note({ auth, provider, home, email, who }: Account): void {
    if (auth !== 'cli' || !ownHomeProvider(provider) || !home || !email) return;
    const told = JSON.stringify([email, who]);
    if (this.#noted.get(home) === told) return;
    const known = homeLogin(home);
    if (known.email !== email || known.who !== who) writeHomeLogin(home, { email, who });
    if (homeLogin(home).email === email) this.#noted.set(home, told);
  }

  /** Also where its files don't say it: those that came from another PC may not, and a signed-out home has none. */
  whose(account: Account): HeldLogin {
    const held = this.held(account);
    if (held.email && account.email && !sameEmail(held.email, account.email)) return held;
    return { at: held.at, email: held.email ?? account.email, who: held.who ?? account.who };
  }

  shared(): SharedHome[] {
    const { paths, outside } = this.accounts.services;
    return sharedHomes(paths.accounts, outside);
  }

  /** A home in which another company is signed in with that login. One that the person signed out stays out. */
  ofOtherCompany(
    login: LoginIdentity & { provider: string },
    isFree = (_home: string) => true,
  ): SharedHome | undefined {
    return this.shared().find(
      (other) =>
        other.provider === login.provider &&
        other.signedIn !== false &&
        isSurelySame(other, login) &&
        isFree(other.home),
    );
  }

  held(place: LoginPlace): HeldLogin {
    return heldLogin(place, this.accounts.services.outside);
  }

  markSignedOut({ id, home }: Account): void {
    const { kv, clock } = this.accounts.services;
    if (home) writeHomeLogin(home, { signedOut: clock.now() });
    else kv.set(signedOutNamespace, id, true, clock.now());
  }

  isSignedOut({ id, home }: Account): boolean {
    return home ? homeLogin(home).signedOut !== undefined : this.accounts.services.kv.has(signedOutNamespace, id);
  }

  clearSignedOut(account: Account): void {
    if (!this.isSignedOut(account)) return;
    if (account.home) writeHomeLogin(account.home, { signedOut: undefined });
    else this.accounts.services.kv.delete(signedOutNamespace, account.id);
  }

  /** A sign-in that was started and never finished is taken up again, so that such accounts do not pile up. */
  #isUnfinished(account: Account): boolean {
    const { auth, state, detected, email, home, provider } = account;
    if (auth !== 'cli' || state !== 'needs_login' || detected || email || !home) return false;
    if (homeLogin(home).email || this.isSignedOut(account)) return false;
    const [file] = loginFiles(provider);
    return !file || !existsSync(join(cliConfigDir(account, this.accounts.services.outside) ?? home, file));
  }

  #make(provider: CliProvider, label: string): Account {
    const blank = this.accounts.blank(provider, { auth: 'cli', label, state: 'needs_login' });
    const home = this.#homeFor(blank);
    makeHome(home);
    return this.accounts.save({ ...blank, home });
  }

  #homeFor({ provider, id }: Account): string {
    return join(this.accounts.services.paths.accounts, provider, id);
  }

  #take(home: string): boolean {
    const from = defaultCliHome('codex', this.accounts.services.outside);
    return !!from && !!attempt(() => copyNewerLogin(loginFiles('codex'), from, home));
  }
}

function makeHome(home: string): void {
  mkdirSync(home, { recursive: true, mode: 0o700 });
}
