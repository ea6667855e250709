import { attempt } from '../../../../common/attempt.ts';
import { OstrelError } from '../../../../common/errors.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { waitAtMost } from '../../../../common/time/wait-at-most.ts';
import { cliEnv } from '../../../engines/cli/cli-env.ts';
import type { Environment } from '../../../outside/addresses.ts';
import { engineCwdDir } from '../../../storage/data-paths.ts';
import type { AccountsService } from '../accounts-service.ts';
import type { InstallCommand } from './install-commands.ts';

/** The exit code, "stopped" at the time limit, or nothing when the installer could not start. */
export type InstallerEnd = number | 'stopped' | undefined;

export const installLimitMs = 5 * minuteMs;

/** Every installer is started here. */
export async function runInstaller(
  accounts: AccountsService,
  install: InstallCommand,
  owner: string,
  limitMs = installLimitMs,
): Promise<InstallerEnd> {
  const { supervisor, outside, paths } = accounts.services;
  if (accounts.disposed) throw new OstrelError('unavailable', 'The app is stopping: no new process.');
  const { command, args } = outside.env.OSTREL_TEST_DATA ? standInFor(install, outside.env) : install;
  const env = cliEnv(outside.env, install.env);
  const lease = attempt(() =>
    supervisor.spawn({ command, args, env, cwd: engineCwdDir(paths), owner, kind: 'light', stdio: 'ignore' }),
  );
  if (!lease) return undefined;
  if (await waitAtMost(limitMs, lease.exited)) return lease.exited;
  await lease.release();
  return 'stopped';
}

/** A test never starts a real installer, npm included. Its stand-in is only told the command line. */
function standInFor({ command, args }: InstallCommand, env: Environment): InstallCommand {
  const standIn = env.TAMSEL_INSTALLER_STAND_IN;
  if (!standIn) throw new OstrelError('unavailable', 'A test profile does not install programs.');
  return { command: standIn, args: [command, ...args] };
}
