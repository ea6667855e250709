import { win32 } from 'node:path';
import { codingAgents } from '../../../../common/models/coding-agents.ts';
import { minuteMs, secondMs } from '../../../../common/time/durations.ts';
import { guardedAsync } from '../../../../machine/log/log.ts';
import type { ProcessSupervisor } from '../../../../machine/processes/process-supervisor.ts';
import type { InstallCommand } from '../../../models/accounts/installs/install-commands.ts';
import { npmInstallCommand } from '../../../models/accounts/installs/install-commands.ts';
import type { Services } from '../../../services.ts';
import { engineCwdDir } from '../../../storage/data-paths.ts';
import { cliEnv } from '../cli-env.ts';
import type { CliExecutable, RunCliOptions } from '../run-cli.ts';
import { runCli } from '../run-cli.ts';
import { isVerifiedCliVersion } from '../verified-cli-version.ts';

export const selfUpdatingClis = ['claude', 'codex'] as const;

export type SelfUpdatingCli = (typeof selfUpdatingClis)[number];
export type UpdateOutcome = 'missing' | 'unused' | 'app' | 'busy' | 'failed' | 'current' | 'updated';

/** A desktop app keeps the CLI that it brought up to date itself. */
const appFolders = /\\OpenAI\\Codex\\bin\\[^\\]+\\|\\WindowsApps\\|\.app\/Contents\//i;

/** Brings a CLI that is in use up to date, unless one of its processes runs. */
export async function updateCodingCli(services: Services, provider: SelfUpdatingCli): Promise<UpdateOutcome> {
  const { accounts, finder, supervisor, outside, paths, log } = services;
  if (accounts.demo) return 'missing';
  const isUsed = accounts.list().some((one) => one.provider === provider && one.enabled && !one.deviceId);
  if (outside.env.OSTREL_TEST_DATA || !isUsed) return 'unused';
  const program = await finder.find(codingAgents[provider].program);
  if (!program) return 'missing';
  const update = cliUpdateCommand(provider, program, await finder.find('npm'), process.platform);
  if (!update) return 'app';

  const isBusy = () => accounts.disposed || supervisor.leases().some(({ owner }) => owner.startsWith(provider));
  const options = { owner: `${provider}-update`, env: cliEnv(outside.env), cwd: engineCwdDir(paths) };
  const version = async () => (accounts.disposed ? undefined : cliVersionOf(supervisor, program, options));
  if (isBusy()) return 'busy';
  const from = await version();
  // A turn may have begun while the version was read.
  if (isBusy()) return 'busy';

  const { name } = codingAgents[provider];
  const { command, args } = update;
  const limits = { timeoutMs: 10 * minuteMs, maxBytes: 65_536 };
  const { code, timedOut } = await runCli(supervisor, { command, prefixArgs: [], path: command }, args, {
    ...options,
    ...limits,
  }).catch(() => ({ code: null, timedOut: false }));
  if (code !== 0) {
    log.warn(`${name} update failed`, { code, timedOut });
    return 'failed';
  }

  const to = await version();
  if (!to || to === from) return 'current';
  finder.clear();
  log.info(`${name} updated`, { from, to });
  if (!isVerifiedCliVersion(provider, to)) {
    const text = `${name} ${to} is not on the verified list: sessions start anew after a restart until Tamsel lists it`;
    log.warn(text, { version: to });
  }
  void guardedAsync(log, 'catalog refresh failed', () => services.catalog.refresh({ force: true }));
  return 'updated';
}

export function cliUpdateCommand(
  provider: SelfUpdatingCli,
  { command, prefixArgs, path }: CliExecutable,
  npm: CliExecutable | undefined,
  platform: NodeJS.Platform,
): InstallCommand | undefined {
  if (appFolders.test(command) || appFolders.test(path)) return undefined;
  const npmFolder = `${win32.dirname(path)}\\node_modules\\@openai\\codex\\`.toLowerCase();
  const isFromNpm = [command, ...prefixArgs].some((part) => part.toLowerCase().startsWith(npmFolder));
  if (provider === 'codex' && isFromNpm && npm) return npmInstallCommand(npm, '@openai/codex@latest', platform);
  return { command, args: [...prefixArgs, 'update'] };
}

async function cliVersionOf(supervisor: ProcessSupervisor, program: CliExecutable, options: RunCliOptions) {
  const { code, stdout } = await runCli(supervisor, program, ['--version'], { ...options, timeoutMs: 30 * secondMs });
  return code === 0 ? /\d+\.\d+\.\d+[^\s()]*/.exec(stdout)?.[0] : undefined;
}
