import {
  type CliProvider,
  codingAgents,
  isCliProvider,
  signsInByTerminal,
} from '../../../../common/models/coding-agents.ts';
import type { Account, SignInStart } from '../../../../common/records/account.ts';
import { firstLine } from '../../../../common/text/cut-text.ts';
import { guardedAsync } from '../../../../machine/log/log.ts';
import { probeAcpSignIn, startAcpSignIn } from '../../../engines/acp/acp-sign-in.ts';
import type { AccountsService } from '../accounts-service.ts';
import { defaultLoginKey } from '../detection/login-keys.ts';
import { closedEarly } from './cli/sign-in-run.ts';

/** The sign-ins of the agents that speak the Agent Client Protocol. */
export class AcpSignIns {
  readonly #running = new Set<string>();
  readonly #stopping = new AbortController();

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
    if (account.state === 'needs_login' || (account.state === 'error' && signsInByTerminal(provider)))
      await this.login(account);
    return accounts.require(id);
  }

  async login(account: Account): Promise<SignInStart> {
    const { id, provider } = account;
    if (!isCliProvider(provider) || codingAgents[provider].signIn !== 'protocol')
      return this.accounts.signIns.cli.login(account);
    if (this.#running.has(id)) return { started: true };

    const { engines, log } = this.accounts.services;
    this.#running.add(id);
    log.info('sign-in started', { account: id, provider });
    try {
      const { done } = await startAcpSignIn(engines.get('acp'), account);
      void guardedAsync(log, 'sign-in not settled', async () => this.#settle(account, await done));
      return { started: true };
    } catch (error) {
      this.#running.delete(id);
      throw error;
    }
  }

  /** Whether the PC's own login opens a session; nothing when that stays unknown. */
  probe(provider: CliProvider): Promise<boolean | undefined> {
    return probeAcpSignIn(this.accounts.services, provider, this.#stopping.signal);
  }

  dispose(): void {
    this.#stopping.abort();
  }

  async #settle({ id, provider }: Account, { ok, message }: { ok: boolean; message?: string }): Promise<void> {
    const { bus, log } = this.accounts.services;
    this.#running.delete(id);
    if (this.accounts.disposed || !this.accounts.get(id)) return;
    if (message) bus.emit('account.sign_in_failed', { id, message });
    await this.accounts.monitor.checkNow(id, true);
    if (this.accounts.disposed) return;
    // Whatever the agent says, and also when it ended without a word: the person waits for one.
    const isOut = !message && this.accounts.get(id)?.state === 'needs_login';
    if (isOut) bus.emit('account.sign_in_failed', { id, message: closedEarly });
    const hasWorked = ok && !isOut;
    const end = hasWorked ? { result: 'ok' } : { result: 'failed', reason: firstLine(message ?? closedEarly) };
    log.info('sign-in ended', { account: id, provider, ...end });
  }
}
