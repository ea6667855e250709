import { errorText, OstrelError, throwUnavailable } from '../../../../../common/errors.ts';
import { hasAnswered } from '../../../../../common/models/accounts/blocked.ts';
import {
  type AgentsWith,
  codingAgents,
  isCliProvider,
  signsInByTerminal,
} from '../../../../../common/models/coding-agents.ts';
import { providerName } from '../../../../../common/models/providers.ts';
import type { Account, AccountState, SignInStart } from '../../../../../common/records/account.ts';
import { firstLine } from '../../../../../common/text/cut-text.ts';
import { minuteMs, secondMs } from '../../../../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../../../../common/time/timers.ts';
import { guardedAsync } from '../../../../../machine/log/log.ts';
import type { CliExecutable } from '../../../../engines/cli/run-cli.ts';
import type { AccountsService } from '../../accounts-service.ts';
import { closedEarly, SignInRun } from './sign-in-run.ts';
import { type SignInJob, spawnSignIn } from './spawn-sign-in.ts';

const pastedCodeWaitMs = 60 * secondMs;
const signOutWaitMs = 15 * secondMs;
const windowFollowedMs = 30 * minuteMs;

const claudeLogin = ['auth', 'login', '--claudeai'];

const signInCommands: Partial<Record<string, SignInCommand>> = {
  claude: { login: claudeLogin, logout: ['auth', 'logout'], away: { args: claudeLogin, paste: true } },
  codex: { login: ['login'], logout: ['logout'], away: { args: ['login', '--device-auth'] } },
  copilot: { login: [], ownFolder: true },
  'grok-cli': { login: ['login'] },
  'kimi-cli': { login: ['login'] },
} satisfies Record<AgentsWith<'signIn', 'command' | 'terminal'>, SignInCommand>;

interface SignInCommand {
  login: string[];
  logout?: string[];
  /** From another device the person either types a device code into the page, or pastes the page's code back. */
  away?: { args: string[]; paste?: boolean };
  /** The CLI starts as an agent and would work on the folder it is started in. */
  ownFolder?: boolean;
}

/** Runs the coding CLIs' own sign-ins. Whether one worked is learned only from the account's check. */
export class CliSignIn {
  /** `ended` settles once the process is gone and the account was checked. */
  readonly #runs = new Map<string, { run: SignInRun; ended: Promise<unknown> }>();
  /** When each account's terminal window opened. Some launchers end long before their window closes. */
  readonly #windows = new Map<string, number>();

  constructor(
    private readonly accounts: AccountsService,
    private readonly timers: Timers = unrefTimers,
  ) {}

  async login(account: Account, { page, away }: { page?: boolean; away?: boolean } = {}): Promise<SignInStart> {
    const { id, provider } = account;
    const row = signInCommands[provider];
    if (!row) return { started: false };
    const job: SignInJob = {
      action: 'login',
      args: row.login,
      terminal: signsInByTerminal(provider),
      ownFolder: row.ownFolder,
      ...(away && row.away && { ...row.away, away }),
    };
    const program = await this.#find(account);

    // From here to the start nothing is awaited, so that two calls cannot start two processes.
    let run = this.#runs.get(id)?.run;
    if (run?.job.action === 'login' && !run.stopped && (!page || run.job.away === job.away)) {
      if (page) run.wait();
    } else {
      try {
        if (!program) throw new OstrelError('unavailable', `${providerName(provider)} is not installed.`);
        run = this.#start(this.accounts.require(id), program, job);
      } catch (error) {
        this.#logEnd(account, 'failed', program ? firstLine(errorText(error)) : 'the program is not installed');
        throw error;
      }
      this.accounts.services.log.info('sign-in started', { account: id, provider });
    }
    return page ? run.started() : { started: true };
  }

  async loginCode({ id }: Account, code: string): Promise<{ ok: boolean }> {
    const running = this.#runs.get(id);
    if (!running?.run.job.paste || running.run.stopped) {
      throw new OstrelError('not_found', 'The sign-in ended – start it again.');
    }
    running.run.lease.child.stdin?.write(`${code.trim()}\n`);
    await running.run.within(pastedCodeWaitMs, running.ended);
    const checked = this.accounts.holder(id);
    return { ok: checked !== undefined && hasAnswered(checked) };
  }

  /** Fails while the login is still there. */
  async logout(account: Account): Promise<void> {
    const args = signInCommands[account.provider]?.logout;
    if (!args) return;
    const name = providerName(account.provider);
    const program = await this.#find(account);
    if (!program)
      throwUnavailable(`${name} is not installed, so it cannot sign out. Remove the account to stop using it.`);
    const run = this.#start(account, program, { action: 'logout', args });
    await run.within(signOutWaitMs, run.lease.exited);
    await run.stop();
    const isOut = (await run.lease.exited) === 0 || (await this.#settle(account.id)) === 'needs_login';
    if (!isOut)
      throwUnavailable(`${name} did not sign out, and the sign-in is still on this PC. Try again in a moment.`);
  }

  /** Whether its program is writing a login right now. */
  isRunning(id: string): boolean {
    return this.#runs.has(id);
  }

  async cancel(id: string): Promise<void> {
    this.#windows.delete(id);
    await this.#runs.get(id)?.run.stop();
  }

  /** Looks again at the sign-ins that run in terminal windows. */
  async recheck(): Promise<void> {
    const now = this.accounts.services.clock.now();
    for (const [id, openedAt] of this.#windows) if (now - openedAt > windowFollowedMs) this.#windows.delete(id);
    await Promise.all([...this.#windows.keys()].map((id) => this.#settle(id)));
  }

  async dispose(): Promise<void> {
    this.#windows.clear();
    await Promise.all([...this.#runs.keys()].map((id) => this.cancel(id)));
  }

  async #find({ provider }: Account): Promise<CliExecutable | undefined> {
    return isCliProvider(provider) ? this.accounts.services.finder.find(codingAgents[provider].program) : undefined;
  }

  #start(account: Account, program: CliExecutable, job: SignInJob): SignInRun {
    const { services, disposed } = this.accounts;
    if (disposed) throw new OstrelError('unavailable', 'The app is stopping: no new process.');
    void this.cancel(account.id);
    const run = new SignInRun(job, spawnSignIn(services, account, program, job), this.timers);
    const ended = guardedAsync(services.log, 'sign-in not settled', () => this.#follow(account, run));
    this.#runs.set(account.id, { run, ended });
    if (job.terminal) this.#windows.set(account.id, services.clock.now());
    return run;
  }

  async #follow(account: Account, run: SignInRun): Promise<void> {
    const { id, provider } = account;
    const exitCode = await run.lease.exited;
    if (this.#runs.get(id)?.run === run) this.#runs.delete(id);
    if (run.job.action !== 'login' || this.accounts.disposed) return;
    const state = await this.#settle(id);
    if (this.accounts.disposed) return;
    if (state && hasAnswered({ state })) return this.#logEnd(account, 'ok');
    if (run.stopped === 'cancelled') return this.#logEnd(account, 'cancelled');

    const what = run.job.terminal ? 'terminal launcher' : provider;
    this.#logEnd(
      account,
      'failed',
      run.stopped ?? `${what} ended (exit ${exitCode ?? null}), account ${state ?? 'gone'}`,
    );
    if (run.job.terminal || state !== 'needs_login' || this.#runs.has(id)) return;
    const message = run.stopped ?? closedEarly;
    this.accounts.services.bus.emit('account.sign_in_failed', { id, message });
  }

  async #settle(id: string): Promise<AccountState | undefined> {
    await this.accounts.monitor.checkNow(id, true);
    if (this.accounts.disposed) return undefined;
    const account = this.accounts.holder(id);
    if (!account?.enabled || hasAnswered(account)) this.#windows.delete(id);
    return account?.state;
  }

  #logEnd({ id, provider }: Account, result: 'ok' | 'cancelled' | 'failed', reason?: string): void {
    this.accounts.services.log.info('sign-in ended', { account: id, provider, result, ...(reason && { reason }) });
  }
}
