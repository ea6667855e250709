import { posix, win32 } from 'node:path';
import { cliProviders, codingAgents } from '../../../common/models/coding-agents.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import { envValue } from '../../../machine/files/platform.ts';
import type { ProcessSupervisor } from '../../../machine/processes/process-supervisor.ts';
import { codingAgentFiles } from '../../engines/cli/coding-agent-files.ts';
import { type CliExecutable, type CliResult, runCli } from '../../engines/cli/run-cli.ts';
import type { Environment } from '../../outside/addresses.ts';
import type { Services } from '../../services.ts';
import { diskFiles, type ProgramFiles } from './program-files.ts';

const registryKeys = ['HKLM\\SYSTEM\\CurrentControlSet\\Control\\Session Manager\\Environment', 'HKCU\\Environment'];
const systemFolders = ['/opt/homebrew/bin', '/usr/local/bin', '/usr/bin'];
const codexDepth = 4;

type Found = Promise<CliExecutable | undefined>;

const missKeptMs = minuteMs;

/** Where outside programs are installed. Installers often choose places that are not on the runtime's PATH. */
export class ProgramFinder {
  readonly #answers = new Map<string, { found: Found; missedAt?: number }>();

  constructor(
    private readonly machine: Machine,
    private readonly clock: Clock,
    private readonly freshPath: () => Promise<string | undefined>,
  ) {}

  /** A program that was found stays found; a miss is searched again after a minute. */
  find(name: string, { force = false } = {}): Found {
    const known = this.#answers.get(name);
    const wasMissed = known?.missedAt !== undefined && Math.abs(this.clock.now() - known.missedAt) >= missKeptMs;
    if (known && !force && !wasMissed) return known.found;
    const answer: { found: Found; missedAt?: number } = {
      found: this.#locate(name, force).then((program) => {
        if (!program) answer.missedAt = this.clock.now();
        return program;
      }),
    };
    this.#answers.set(name, answer);
    return answer.found;
  }

  clear(): void {
    this.#answers.clear();
  }

  async #locate(name: string, force: boolean): Found {
    const { platform, files } = this.machine;
    const onWindows = platform === 'win32';
    const freshPath = onWindows && force ? await this.freshPath() : undefined;
    for (const path of new Set(await programPlaces(this.machine, name, freshPath))) {
      if ((await files.changedAt(path)) === undefined || !(onWindows || (await files.isExecutable(path)))) continue;
      const isShim = onWindows && path.endsWith('.cmd');
      const target = isShim ? await this.#behindShim(path, name, force) : undefined;
      if (target || !isShim || name === 'npm') return target ?? { command: path, prefixArgs: [], path };
    }
    return undefined;
  }

  /** A batch file cannot be started without a shell, so the program that npm's shim names is started instead. */
  async #behindShim(path: string, name: string, force: boolean): Found {
    const { files } = this.machine;
    for (const [, relative = ''] of (await files.head(path)).matchAll(/"%(?:~dp0|dp0%)\\([^"]+)"/gi)) {
      const target = win32.join(win32.dirname(path), relative);
      // A shim names the node beside it before its own script.
      if (name !== 'node' && /^node\.exe$/i.test(relative)) continue;
      if ((await files.changedAt(target)) === undefined) continue;
      if (/\.exe$/i.test(target)) return { command: target, prefixArgs: [], path };
      const node = name !== 'node' && /\.[cm]?js$/i.test(target) && (await this.find('node', { force }));
      if (node) return { command: node.command, prefixArgs: [...node.prefixArgs, target], path };
    }
    return undefined;
  }
}

export function buildProgramFinder({ outside, clock, supervisor }: Services): ProgramFinder {
  const machine = { platform: process.platform, env: outside.env, home: outside.home, files: diskFiles };
  return new ProgramFinder(machine, clock, () => freshWindowsPath(supervisor, outside.env));
}

/** The PATH that a program started now would get: an installer may have changed it since the runtime's start. */
async function freshWindowsPath(supervisor: ProcessSupervisor, env: Environment): Promise<string | undefined> {
  const path = win32.join(envValue(env, 'SystemRoot', 'win32') || 'C:\\Windows', 'System32', 'reg.exe');
  const reg = { command: path, prefixArgs: [], path };
  const options = { owner: 'fresh-path', env: { ...env }, timeoutMs: 5 * secondMs, maxBytes: 64 * 1024 };
  const queries = registryKeys.map((key) => runCli(supervisor, reg, ['query', key, '/v', 'Path'], options));
  return registryPath(await Promise.all(queries).catch(() => []), env);
}

/** Nothing when a query gave no answer at all: half a PATH could find the wrong program. */
export function registryPath(answers: Pick<CliResult, 'code' | 'stdout'>[], env: Environment): string | undefined {
  if (answers.some(({ code }) => code === null)) return undefined;
  const folders = answers
    .flatMap(
      ({ code, stdout }) => (code === 0 && /^\s*Path[ \t]+REG_(?:EXPAND_)?SZ[ \t]+(.*)$/im.exec(stdout)?.[1]) || [],
    )
    .flatMap((value) => value.replace(/%([^%;]+)%/g, (whole, name) => envValue(env, name, 'win32') ?? whole).split(';'))
    .map((folder) =>
      folder
        .trim()
        .replace(/^"(.*)"$/, '$1')
        .trim(),
    )
    .filter((folder) => /^[a-z]:[\\/][^%]*$/i.test(folder));
  return folders.join(';') || undefined;
}

interface Machine {
  platform: NodeJS.Platform;
  env: Environment;
  home: string;
  files: ProgramFiles;
}

/** Every file that may be the program, the likeliest first. `freshPath` is the PATH that Windows has by now. */
async function programPlaces(machine: Machine, name: string, freshPath = ''): Promise<string[]> {
  const { platform, env, home, files } = machine;
  if (platform !== 'win32') {
    // A test's machine has only the programs that the test put on its PATH.
    const rest = [...(env.PATH ?? env.Path ?? '').split(':'), ...(env.OSTREL_TEST_DATA ? [] : systemFolders)];
    return [...ownFolders(machine, name), posix.join(home, '.local/bin'), posix.join(home, 'bin'), ...rest]
      .filter((folder) => posix.isAbsolute(folder))
      .map((folder) => posix.join(folder, name));
  }

  const variable = (key: string) => envValue(env, key, 'win32');
  const under = (key: string, path: string) => [variable(key)].flatMap((root) => (root ? win32.join(root, path) : []));
  const [codexRoot] = name === 'codex' ? under('LOCALAPPDATA', 'OpenAI/Codex/bin') : [];
  const builds = codexRoot ? await codexBuilds(files, codexRoot, codexDepth) : [];
  const codexFiles = (whole: boolean) =>
    builds.sort((a, b) => b.at - a.at).flatMap((build) => (build.whole === whole ? build.path : []));
  const named = new Map([
    ['claude', under('APPDATA', 'npm/node_modules/@anthropic-ai/claude-code/bin/claude.exe')],
    ['codex', [...codexFiles(true), ...under('LOCALAPPDATA', 'Programs/OpenAI/Codex/bin/codex.exe')]],
    ['agy', under('LOCALAPPDATA', 'agy/bin/agy.exe')],
    ['tailscale', [win32.join(variable('ProgramFiles') || 'C:\\Program Files', 'Tailscale/tailscale.exe')]],
  ]);
  const folders = [
    win32.join(home, '.local/bin'),
    win32.join(home, 'bin'),
    ...under('APPDATA', 'npm'),
    ...`${variable('PATH') ?? ''};${freshPath}`.split(';').filter((folder) => win32.isAbsolute(folder)),
  ];
  return [
    ...(named.get(name) ?? ownFolders(machine, name).map((folder) => win32.join(folder, `${name}.exe`))),
    ...folders.flatMap((folder) => [win32.join(folder, `${name}.exe`), win32.join(folder, `${name}.cmd`)]),
    ...codexFiles(false),
  ];
}

/** Where a coding agent's own installer puts it. */
function ownFolders({ platform, env, home }: Machine, name: string): string[] {
  const { join } = platform === 'win32' ? win32 : posix;
  const agent = cliProviders.find((id) => codingAgents[id].program === name);
  return (agent ? codingAgentFiles[agent].installedIn : []).flatMap((place) => {
    const [root = '', ...below] = place.split('/');
    const start = root === '~' ? home : env[root.slice(1)];
    return start ? join(start, ...below) : [];
  });
}

/** A build is whole when its helper program lies beside it. */
async function codexBuilds(
  files: ProgramFiles,
  folder: string,
  depth: number,
): Promise<{ path: string; at: number; whole: boolean }[]> {
  const names = depth > 0 ? await files.folders(folder) : [];
  const below = (
    await Promise.all(names.map((name) => codexBuilds(files, win32.join(folder, name), depth - 1)))
  ).flat();
  const path = win32.join(folder, 'codex.exe');
  const at = await files.changedAt(path);
  if (at === undefined) return below;
  const whole = (await files.changedAt(win32.join(folder, 'codex-code-mode-host.exe'))) !== undefined;
  return [{ path, at, whole }, ...below];
}
