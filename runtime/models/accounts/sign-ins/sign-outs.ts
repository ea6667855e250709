import { throwBadRequest } from '../../../../common/errors.ts';
import { isAcpProvider } from '../../../../common/models/coding-agents.ts';
import type { Account } from '../../../../common/records/account.ts';
import type { AccountsService } from '../accounts-service.ts';
import { removeLeftLogins } from './homes/own-login-files.ts';

/** Tells a sign-out that the person asked for from a login that lapsed, and mends the latter where it can. */
export class SignOuts {
  /** The accounts that got the PC's newer login and wait for their check. */
  readonly retaking = new Set<string>();
  readonly #leaving = new Set<string>();

  constructor(private readonly accounts: AccountsService) {}

  async logout(id: string): Promise<void> {
    const { accounts } = this;
    const before = accounts.require(id);
    if (isAcpProvider(before.provider)) {
      throwBadRequest(`${before.label} has no sign-out Tamsel can start. Remove the account to stop using it.`);
    }
    const { homes } = accounts.signIns;
    const login = homes.whose(before);
    const wasOut = homes.isSignedOut(before);
    this.#leaving.add(id);
    // Should the app end meanwhile, the login is not taken back.
    homes.markSignedOut(before);
    try {
      await accounts.signIns.cli.logout(before);
      const account = accounts.require(id);
      homes.markSignedOut(account);
      removeLeftLogins(accounts, account.provider, login);
      const state = account.enabled ? 'needs_login' : 'disabled';
      accounts.save({ ...account, state, limits: undefined, email: undefined, who: undefined, plan: undefined });
    } catch (error) {
      if (!wasOut) homes.clearSignedOut(before);
      throw error;
    } finally {
      this.#leaving.delete(id);
    }
  }

  byPerson(account: Account): boolean {
    return this.#leaving.has(account.id) || this.accounts.signIns.homes.isSignedOut(account);
  }

  /** Says whether a newer login was taken; a check of it is queued then. */
  retake(account: Account): boolean {
    if (this.byPerson(account) || !this.accounts.signIns.homes.retake(account)) return false;
    this.retaking.add(account.id);
    this.accounts.monitor.checkAgain(account.id);
    return true;
  }
}
