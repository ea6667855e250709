import { OstrelError } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { Account } from '../../../common/records/account.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { secondMs } from '../../../common/time/durations.ts';
import type { ProcessSupervisor } from '../../../machine/processes/process-supervisor.ts';
import { cliHomeEnv } from '../../models/accounts/sign-ins/homes/home-places.ts';
import type { ProgramFinder } from '../../models/programs/program-finder.ts';
import type { Environment } from '../../outside/addresses.ts';
import type { Outside } from '../../outside/outside.ts';
import { cliEnv, pastTheProxy } from '../cli/cli-env.ts';
import type { ManagedPaths } from '../cli/native-sessions/managed-paths.ts';
import type { CliExecutable } from '../cli/run-cli.ts';
import { runCli } from '../cli/run-cli.ts';
import type { ClaudeSecurity } from './permissions/claude-permissions.ts';

/** What the engine's parts need of the runtime. */
export interface ClaudeOptions {
  supervisor: ProcessSupervisor;
  finder: Pick<ProgramFinder, 'find'>;
  clock: Clock;
  outside: Outside;
  /** The environment of agents' programs, without any agent's identity. */
  env: Environment;
  /** Where its short commands run, and where a turn's prompt and token lie. Neither is open to agents, as `tmp` is. */
  cwd: string;
  promptsDir: string;
  transcriptsDir: string;
  accountsRoots: string[];
  security(): ClaudeSecurity;
  managed?: ManagedPaths;
  lifecycle(note: string, about: JsonObject): void;
}

/** Killed while it renews its token, Claude Code would lose the login. */
export const graceMs = 90 * secondMs;

export const notInstalledText = 'Claude Code is not installed.';

/** The runtime updates the program itself, between turns. */
const fixedVariables = { DISABLE_AUTOUPDATER: '1' };

/** Every process of an account runs with this. */
export function envFor({ env }: Pick<ClaudeOptions, 'env'>, account: Account, extra?: Environment): NodeJS.ProcessEnv {
  return cliEnv(env, { ...fixedVariables, ...pastTheProxy(env), ...cliHomeEnv(account), ...extra });
}

export async function requireClaude({ finder }: ClaudeOptions): Promise<CliExecutable> {
  const program = await finder.find('claude');
  if (!program) throw new OstrelError('unavailable', notInstalledText);
  return program;
}

/** What the program prints for "--version" or "--help"; nothing when that fails. */
export async function askClaude(options: ClaudeOptions, flag: 'version' | 'help'): Promise<string | undefined> {
  const program = await options.finder.find('claude');
  if (!program) return undefined;
  const env = cliEnv(options.env, fixedVariables);
  const run = { owner: `claude-${flag}`, env, cwd: options.cwd, timeoutMs: 30 * secondMs, maxBytes: 262_144 };
  const { code, stdout } = await runCli(options.supervisor, program, [`--${flag}`], run);
  return code === 0 ? stdout : undefined;
}
