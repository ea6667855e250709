import { type CliProvider, providerName } from '../../../../common/models/providers.ts';
import type { Account, SignInStart } from '../../../../common/records/account.ts';
import { refuseNotBuilt } from '../../../not-built.ts';
import type { AccountsService } from '../accounts-service.ts';
import { defaultLoginKey } from '../detection/login-keys.ts';
import { signInCommands } from './cli/sign-in-commands.ts';

/** The sign-ins of the agents that speak the Agent Client Protocol. */
export class AcpSignIns {
  constructor(private readonly accounts: AccountsService) {}

  /** Adds an agent that knows only the PC's one login. */
  async add(provider: CliProvider, label: string): Promise<Account> {
    const { accounts } = this;
    accounts.dismissed.restore([defaultLoginKey(provider)]);
    const { id } =
      accounts.list().find((account) => account.provider === provider && !account.home) ??
      accounts.save(accounts.blank(provider, { auth: 'cli', label }));
    await accounts.checkNow(id);
    const account = accounts.require(id);
    const inTerminal = signInCommands[provider]?.terminal;
    if (account.state === 'needs_login' || (account.state === 'error' && inTerminal)) await this.login(account);
    return accounts.require(id);
  }

  async login(account: Account): Promise<SignInStart> {
    if (signInCommands[account.provider]?.terminal) return this.accounts.signIns.cli.login(account);
    return refuseNotBuilt(`the sign-in of ${providerName(account.provider)}`);
  }

  /** Whether the PC's own login opens a session; nothing when that stays unknown. */
  async probe(provider: CliProvider): Promise<boolean | undefined> {
    return refuseNotBuilt(`the sign-in probe of ${providerName(provider)}`);
  }
}
