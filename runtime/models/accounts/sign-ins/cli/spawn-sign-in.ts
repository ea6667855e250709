import { randomUUID } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { providerName } from '../../../../../common/models/providers.ts';
import type { Account } from '../../../../../common/records/account.ts';
import type { ProcessLease } from '../../../../../machine/processes/process-lease.ts';
import { cliEnv } from '../../../../engines/cli/cli-env.ts';
import type { CliExecutable } from '../../../../engines/cli/run-cli.ts';
import type { Services } from '../../../../services.ts';
import { engineCwdDir } from '../../../../storage/data-paths.ts';
import { cliHomeEnv } from '../homes/home-places.ts';
import { type Command, system32Path, terminalCommand } from './terminal-command.ts';

export interface SignInJob {
  action: 'login' | 'logout';
  args: string[];
  away?: boolean;
  paste?: boolean;
  terminal?: boolean;
  ownFolder?: boolean;
}

/** Starts the CLI on the account's home, hidden or in a terminal window. */
export function spawnSignIn(
  services: Pick<Services, 'paths' | 'outside' | 'supervisor'>,
  account: Account,
  program: CliExecutable,
  job: SignInJob,
): ProcessLease {
  const { supervisor, outside, paths } = services;
  const { action, paste, terminal, ownFolder } = job;
  // The person is elsewhere: no browser is to open on this PC.
  const noBrowser = process.platform === 'win32' ? system32Path(outside.env, 'where.exe') : '/usr/bin/true';
  const cli: Command = {
    command: program.command,
    args: [...program.prefixArgs, ...job.args],
    variables: { ...cliHomeEnv(account), ...(paste && { BROWSER: noBrowser }) },
  };
  const cwd = ownFolder ? join(engineCwdDir(paths), 'agent-sign-in', randomUUID()) : engineCwdDir(paths);
  const title = `${providerName(account.provider)} ${action === 'login' ? 'sign-in' : 'sign-out'}`;
  const { command, args, variables } = terminal ? terminalCommand({ ...cli, title, cwd }, outside.env) : cli;
  const output = action === 'login' && !terminal ? 'pipe' : 'ignore';
  mkdirSync(cwd, { recursive: true, mode: 0o700 });
  const lease = supervisor.spawn({
    command,
    args,
    cwd,
    env: cliEnv(outside.env, variables),
    stdio: [paste ? 'pipe' : 'ignore', output, output],
    owner: `${action}:${account.id}`,
    kind: 'light',
  });
  lease.mayOpenBrowser();
  return lease;
}
