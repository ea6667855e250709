import { backoffDelay, backoffTable } from '../../../../common/backoff.ts';
import { errorText, OstrelError } from '../../../../common/errors.ts';
import {
  type CliProvider,
  codingAgents,
  type InstallableCli,
  installableClis,
} from '../../../../common/models/coding-agents.ts';
import type { Account } from '../../../../common/records/account.ts';
import { firstLine } from '../../../../common/text/cut-text.ts';
import { guardedAsync } from '../../../../machine/log/log.ts';
import type { AccountCheck } from '../../../engines/contract/engine.ts';
import type { AccountsService } from '../accounts-service.ts';
import { type InstallCommand, installScriptCommand, npmInstallCommand, programInstalls } from './install-commands.ts';
import { installLimitMs, runInstaller } from './run-installer.ts';

const nodeMissingText = 'Gemini CLI needs Node.js 20 or newer. Install it from nodejs.org, then try again.';

/** Installs the coding CLI that a plan needs, one run per provider at a time. */
export class CliInstaller {
  readonly #running = new Map<InstallableCli, Promise<void>>();
  readonly #tries = new Map<InstallableCli, { count: number; endedAt: number }>();

  constructor(
    private readonly accounts: AccountsService,
    private readonly limitMs = installLimitMs,
  ) {}

  /** Installs the CLI unless it is there. Callers during a run share its outcome. */
  install(provider: InstallableCli): Promise<void> {
    const run = this.#running.get(provider) ?? this.#run(provider).finally(() => this.#running.delete(provider));
    this.#running.set(provider, run);
    return run;
  }

  /** For a plan that is being added. */
  async ensure(provider: CliProvider): Promise<void> {
    const installable = installableClis.find((id) => id === provider);
    if (installable) await this.install(installable);
  }

  /** Hears the answer of every account check. */
  follow({ provider, auth, enabled }: Account, answer: AccountCheck): void {
    if (auth !== 'cli' || (provider !== 'codex' && provider !== 'claude')) return;
    const { demo, services } = this.accounts;
    if (!answer.missing) this.#tries.delete(provider);
    else if (enabled && !demo && !services.outside.env.OSTREL_TEST_DATA) void this.missing(provider);
  }

  /** An automatic try, with growing waits between them. Never fails. */
  async missing(provider: InstallableCli): Promise<void> {
    const { accounts } = this;
    const { clock, log } = accounts.services;
    if (this.#running.has(provider)) return;
    const last = this.#tries.get(provider);
    if (last && Math.abs(clock.now() - last.endedAt) < backoffDelay(last.count, backoffTable.work)) return;

    const tries = { count: (last?.count ?? 0) + 1, endedAt: clock.now() };
    this.#tries.set(provider, tries);
    log.info('installing the missing program of a plan', { provider, try: tries.count });
    const [{ status }] = await Promise.allSettled([this.install(provider)]);
    tries.endedAt = clock.now();
    if (status === 'rejected' || accounts.disposed) return;
    for (const account of accounts.list()) {
      if (account.provider === provider && account.auth === 'cli' && account.enabled) accounts.startCheck(account.id);
    }
  }

  async #run(provider: InstallableCli): Promise<void> {
    const { log } = this.accounts.services;
    try {
      if (!(await installProviderCli(this.accounts, provider, this.limitMs))) return;
    } catch (error) {
      log.warn('cli install failed', { provider, reason: firstLine(errorText(error)) });
      throw error;
    }
    log.info('cli installed', { provider });
    void guardedAsync(log, 'detection failed', () => this.accounts.detect(true));
  }
}

/** Tries the vendor's script, then npm. False when the program was there already. */
async function installProviderCli(
  accounts: AccountsService,
  provider: InstallableCli,
  limitMs?: number,
): Promise<boolean> {
  const { finder, outside } = accounts.services;
  const isThere = async () => !!(await finder.find(codingAgents[provider].program, { force: true }));
  const installs = async (command: InstallCommand) => {
    const end = await runInstaller(accounts, command, `install:${provider}`, limitMs);
    finder.clear();
    return end === 0 && isThere();
  };
  if (await isThere()) return false;
  if (accounts.demo) throw new OstrelError('unavailable', 'The demo does not install programs.');

  const script = installScriptCommand(provider, outside.addresses, process.platform);
  if (script && (await installs(script))) return true;
  const { npmPackage } = programInstalls[provider];
  const npm = npmPackage && (await finder.find('npm', { force: true }));
  if (npm && (await installs(npmInstallCommand(npm, npmPackage, process.platform)))) return true;
  throw new OstrelError('unavailable', provider === 'gemini-cli' && !npm ? nodeMissingText : failureText(provider));
}

function failureText(provider: InstallableCli): string {
  const text = `Could not install ${codingAgents[provider].name}. Check your connection and try again.`;
  return provider === 'kimi-cli'
    ? `${text} On Windows, Kimi Code also needs Git for Windows (gitforwindows.org).`
    : text;
}
