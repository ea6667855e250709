import { statSync } from 'node:fs';
import { attempt } from '../../../../common/attempt.ts';
import { OstrelError, throwUnavailable } from '../../../../common/errors.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { pathKey } from '../../../../machine/files/path-keys.ts';
import { envValue, pathsOf } from '../../../../machine/files/platform.ts';
import { pathWithin, resolveRealPath } from '../../../../machine/files/real-path.ts';
import { type ProcessSystem, thisSystem } from '../../../../machine/processes/process-system.ts';
import type { Environment } from '../../../outside/addresses.ts';
import type { DataPaths } from '../../../storage/data-paths.ts';
import { type GitIdentity, gitEnv, gitFlags } from './git-setting.ts';
import { type GitResult, runProcess } from './run-process.ts';

const programSetting =
  /^(?:filter\..*\.(?:clean|smudge|process)|diff\.(?:external|.*\.(?:command|textconv))|merge\..*\.driver)$/i;

/** These neither write nor compare files. */
const plainCommands = ['rev-parse', 'symbolic-ref', 'show-ref', 'config', 'branch'];

/** Lists the settings by their scope, and starts nothing. */
const listSettings = ['config', '--list', '--show-scope', '--name-only', '--null'];

/** Fetching what is missing starts programs too. */
const noFetching: Environment = { GIT_ALLOW_PROTOCOL: 'none', GIT_NO_LAZY_FETCH: '1' };

const maxProcesses = 2;
const defaultTimeoutMs = 30 * secondMs;
const detailChars = 200;
const tookTooLong = 'it took too long and was stopped';

interface GitVersion {
  ok: boolean;
  /** As git gives it; empty when it gave none. */
  text: string;
}

interface GitRunnerOptions {
  paths: Pick<DataPaths, 'workspace' | 'temp'>;
  env: Environment;
  timeoutMs?: number;
  system?: ProcessSystem;
  isFile?: (path: string) => boolean;
  /** Whether git may start what a repository's own settings name. By default it may. */
  mayRunPrograms?: () => boolean;
}

interface GitRunOptions {
  /** Who the commit is by. */
  identity?: GitIdentity;
  env?: Environment;
  maxBytes?: number;
  timeoutMs?: number;
  signal?: AbortSignal;
}

/** Runs the machine's git: a few processes at once, and the work of each repository in order. */
export class GitRunner {
  readonly #system: ProcessSystem;
  #path?: { found?: string };
  #version?: Promise<GitVersion>;
  #running = 0;
  readonly #waiting: (() => void)[] = [];
  readonly #queues = new Map<string, Promise<void>>();

  constructor(private readonly options: GitRunnerOptions) {
    this.#system = options.system ?? thisSystem;
  }

  /** Where git is. Looked up once: one that is installed later needs a restart. */
  resolve(): string | undefined {
    const { env, paths, isFile } = this.options;
    this.#path ??= { found: findGit(env, paths.workspace, this.#system.platform, isFile) };
    return this.#path.found;
  }

  /** Asked once; only a git that gave no answer is asked again. */
  version(): Promise<GitVersion> {
    this.#version ??= this.#probeVersion().then((version) => {
      if (!version.text) this.#version = undefined;
      return version;
    });
    return this.#version;
  }

  /** Any exit code is a result. It fails only when there is no git. */
  async run(folder: string, args: readonly string[], options: GitRunOptions = {}): Promise<GitResult> {
    const flags = ['--no-pager', ...gitFlags(this.#system.platform, options.identity), '-C', folder];
    if (this.options.mayRunPrograms?.() !== false) return this.#spawn([...flags, ...args], options);
    if (mayStartPrograms(args)) {
      const { stdout, truncated, timedOut } = await this.#spawn([...flags, ...listSettings]);
      if (truncated || timedOut)
        throw new OstrelError('timeout', "git config failed: the repository's settings are too long");
      refuseOwnPrograms(stdout);
    }
    return this.#spawn([...flags, ...args], { ...options, env: { ...options.env, ...noFetching } });
  }

  /** `run`, where an exit code is an answer but no answer is a failure. */
  async probe(folder: string, args: readonly string[], options?: GitRunOptions): Promise<GitResult> {
    const result = await this.run(folder, args, options);
    if (result.timedOut) throw new OstrelError('timeout', `git ${args[0]} failed: ${tookTooLong}`);
    return result;
  }

  /** What git prints; anything but success fails. */
  async out(folder: string, args: readonly string[], options?: GitRunOptions): Promise<string> {
    const result = await this.probe(folder, args, options);
    if (result.code !== 0) throw new OstrelError('conflict', `git ${args[0]} failed: ${this.firstLine(result)}`);
    return result.stdout;
  }

  async hasBranch(folder: string, branch: string): Promise<boolean> {
    return (await this.probe(folder, ['show-ref', '--verify', '--quiet', `refs/heads/${branch}`])).code === 0;
  }

  /** Why a command failed, in one line that names no folder above the workspace. */
  firstLine({ code, stdout, stderr, timedOut }: GitResult): string {
    if (timedOut) return tookTooLong;
    const lines = (stderr.trim() || stdout).split('\n').map((text) => text.trim());
    let line = lines.find(Boolean) ?? `exit ${code}`;
    const { workspace } = this.options.paths;
    for (const path of [workspace, resolveRealPath(workspace)]) {
      for (const spelling of [path, path.replaceAll('\\', '/')]) line = line.replaceAll(spelling, '<workspace>');
    }
    return firstChars(line, detailChars);
  }

  /**
   * Does the work once all earlier work on that repository has ended, well or badly. It must not wait for other
   * work on the same repository.
   */
  serial<T>(repository: string, work: () => Promise<T>): Promise<T> {
    const key = pathKey(repository, this.#system.platform);
    const result = (this.#queues.get(key) ?? Promise.resolve()).then(work);
    const settled = () => {
      if (this.#queues.get(key) === tail) this.#queues.delete(key);
    };
    const tail: Promise<void> = result.then(settled, settled);
    this.#queues.set(key, tail);
    return result;
  }

  async #probeVersion(): Promise<GitVersion> {
    const { code, stdout } = await this.#spawn(['--version']);
    const text = code === 0 ? stdout.trim() : '';
    const [, major = 0, minor = 0] = /git version (\d+)\.(\d+)/.exec(text)?.map(Number) ?? [];
    return { ok: major > 2 || (major === 2 && minor >= 31), text };
  }

  #spawn(args: readonly string[], options: GitRunOptions = {}): Promise<GitResult> {
    const git = this.resolve() ?? throwUnavailable('Git is not installed on this PC.');
    const { paths, env, timeoutMs = defaultTimeoutMs } = this.options;
    return this.#slotted(() =>
      runProcess(this.#system, git, args, {
        timeoutMs,
        ...options,
        cwd: paths.temp,
        env: gitEnv(env, options.env, options.identity),
      }),
    );
  }

  async #slotted<T>(work: () => Promise<T>): Promise<T> {
    if (this.#running < maxProcesses) this.#running += 1;
    else await new Promise<void>((start) => this.#waiting.push(start));
    try {
      return await work();
    } finally {
      const next = this.#waiting.shift();
      if (next) next();
      else this.#running -= 1;
    }
  }
}

/** The first git on the PATH. One inside the workspace is never taken: agents write there. */
function findGit(
  env: Environment,
  workspace: string,
  platform = process.platform,
  isFile = isFileOnDisk,
): string | undefined {
  const { isAbsolute, join } = pathsOf(platform);
  const onWindows = platform === 'win32';
  return (envValue(env, 'PATH', platform) ?? '')
    .split(onWindows ? ';' : ':')
    .map((entry) => entry.trim().replace(/^"+|"+$/g, ''))
    .filter((folder) => isAbsolute(folder) && !pathWithin(workspace, folder))
    .map((folder) => join(folder, onWindows ? 'git.exe' : 'git'))
    .find(isFile);
}

const isFileOnDisk = (path: string) => attempt(() => statSync(path).isFile()) === true;

function mayStartPrograms(args: readonly string[]): boolean {
  return !plainCommands.includes(args[0] ?? '');
}

/**
 * A repository's own settings can name programs, which git starts as it writes, compares or merges files. Agents can
 * make repositories, so this would be a command that nobody was asked about. The settings of the person count as theirs.
 */
function refuseOwnPrograms(settings: string): void {
  const fields = settings.split('\0');
  const named = fields.find((field, at) => {
    const scope = fields[at - 1];
    return at % 2 === 1 && (scope === 'local' || scope === 'worktree') && programSetting.test(field);
  });
  if (!named) return;
  throw new OstrelError(
    'forbidden',
    `This repository starts a program of its own (${named} in its git config). While commands need the person's yes, the app leaves it alone.`,
  );
}
