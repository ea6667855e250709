import { join } from 'node:path';
import { attempt } from '../../../../common/attempt.ts';
import { type AcpProvider, codingAgents, isAcpProvider } from '../../../../common/models/coding-agents.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { readFileSync } from '../../../../machine/files/open-file.ts';
import { writeFileAtomic } from '../../../../machine/files/write-file-atomic.ts';
import type { LoginPlace } from '../../../models/accounts/sign-ins/homes/home-places.ts';
import { cliHomeEnv } from '../../../models/accounts/sign-ins/homes/home-places.ts';
import type { Environment } from '../../../outside/addresses.ts';
import type { Services } from '../../../services.ts';
import { engineCwdDir, enginePromptsDir } from '../../../storage/data-paths.ts';
import { cliEnv } from '../../cli/cli-env.ts';
import type { CliExecutable } from '../../cli/run-cli.ts';
import { runCli } from '../../cli/run-cli.ts';
import type { AcpAgentSpec } from './acp-agents.ts';
import { acpAgents, acpLaunchArgs, helpNames } from './acp-agents.ts';

export interface AcpLaunch extends Pick<AcpAgentSpec, 'silentAuth' | 'ownSignIn' | 'forgetsStopped'> {
  /** What the model is told of the policy, when the agent takes one. */
  hint?: string;
  provider: AcpProvider;
  name: string;
  command: string;
  args: string[];
  env: Environment;
}

const systemPromptText = `I am an agent of Tamsel.
The first message of a session carries my standing instructions in a <my-instructions> block and my live context in a <live> block.
Later messages bring a <live> block with what changed since; each section in it replaces the same section before.
I work with the tools this session offers.
`;

/** Works out the command line of an agent from what its installed version offers. */
export class AcpLauncher {
  readonly #helps = new Map<string, Promise<string | undefined>>();

  constructor(private readonly services: Pick<Services, 'paths' | 'outside' | 'supervisor' | 'finder'>) {}

  /** Nothing for a provider that is no such agent, or whose program is not installed. */
  async resolve(place: LoginPlace): Promise<AcpLaunch | undefined> {
    const { provider } = place;
    if (!isAcpProvider(provider)) return undefined;
    const program = await this.services.finder.find(codingAgents[provider].program);
    if (!program) return undefined;
    const spec = acpAgents[provider];
    const { silentAuth, policy, ownSignIn, forgetsStopped } = spec;
    const flags = await this.#flags(provider, program);
    return {
      provider,
      name: codingAgents[provider].name,
      command: program.command,
      args: [...program.prefixArgs, ...flags],
      env: { ...spec.env, ...this.#systemPrompt(provider), ...cliHomeEnv(place) },
      silentAuth,
      hint: policy !== 'its own' && flags.includes(policy.flag) ? policy.hint : undefined,
      ownSignIn,
      forgetsStopped,
    };
  }

  async #flags(provider: AcpProvider, program: CliExecutable): Promise<string[]> {
    const spec = acpAgents[provider];
    const { modeFlags, leanFlags, policy } = spec;
    const help = modeFlags || leanFlags ? await this.#help(provider, program) : '';
    const args = acpLaunchArgs(spec, help ?? '');
    // Without a help text the policy is given anyway: an agent that does not start is better than one that does not ask.
    if (policy === 'its own' || (help !== undefined && !helpNames(help, policy.flag))) return args;
    return [...args, policy.flag, this.#write(`${provider}-policy.toml`, policy.text)];
  }

  /** Nothing when the program gave none; it is asked again at the next launch then. */
  #help(provider: string, program: CliExecutable): Promise<string | undefined> {
    const key = `${provider}:${program.path}`;
    const help = this.#helps.get(key) ?? this.#askHelp(provider, program, () => this.#helps.delete(key));
    this.#helps.set(key, help);
    return help;
  }

  async #askHelp(provider: string, program: CliExecutable, forget: () => void): Promise<string | undefined> {
    const { supervisor, paths, outside } = this.services;
    const result = await runCli(supervisor, program, ['--help'], {
      owner: `acp-help:${provider}`,
      cwd: engineCwdDir(paths),
      env: cliEnv(outside.env),
      timeoutMs: 30 * secondMs,
      maxBytes: 65_536,
    }).catch(() => undefined);
    if (result?.code !== 0) forget();
    return result && (result.code === 0 || result.stdout) ? `${result.stdout}\n${result.stderr}` : undefined;
  }

  /** Without the file, the agent runs with its own prompt. */
  #systemPrompt(provider: AcpProvider): Environment | undefined {
    const variable = acpAgents[provider].systemPromptVariable;
    return variable ? attempt(() => ({ [variable]: this.#write(`${provider}-system.md`, systemPromptText) })) : {};
  }

  /** Looked at before each launch, so that a file that was changed or deleted does not stay so. */
  #write(name: string, text: string): string {
    const path = join(enginePromptsDir(this.services.paths), name);
    if (attempt(() => readFileSync(path, 'utf8')) !== text) writeFileAtomic(path, text);
    return path;
  }
}
