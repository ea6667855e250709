import { posix, win32 } from 'node:path';
import { cliProviders, codingAgents } from '../../../common/models/coding-agents.ts';
import { envValue } from '../../../machine/files/platform.ts';
import { codingAgentFiles } from '../../engines/cli/coding-agent-files.ts';
import type { Environment } from '../../outside/addresses.ts';
import type { ProgramFiles } from './program-files.ts';

export interface Machine {
  platform: NodeJS.Platform;
  env: Environment;
  home: string;
  files: ProgramFiles;
}

const systemFolders = ['/opt/homebrew/bin', '/usr/local/bin', '/usr/bin'];
const codexDepth = 4;

/** Every file that may be the program, the likeliest first. `freshPath` is the PATH that Windows has by now. */
export async function programPlaces(machine: Machine, name: string, freshPath = ''): Promise<string[]> {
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
