import { readdirSync, statSync } from 'node:fs';
import { win32 } from 'node:path';
import { attempt } from '../../common/attempt.ts';
import { envValue } from '../../machine/files/platform.ts';
import { pwsh7Dir } from '../../machine/processes/powershell.ts';
import type { Environment } from '../outside/addresses.ts';

interface Disk {
  /** Nothing for anything that is no file. */
  changedAt(path: string): number | undefined;
  names(folder: string): string[];
}

const thisDisk: Disk = {
  changedAt(path) {
    const stats = attempt(() => statSync(path, { throwIfNoEntry: false }));
    return stats?.isFile() ? stats.mtimeMs : undefined;
  },
  names: (folder) => attempt(() => readdirSync(folder)) ?? [],
};

const switchedOn = ['PYTHONUTF8', 'PYTHONUNBUFFERED', 'POWERSHELL_TELEMETRY_OPTOUT'];

/** Defaults for the programs that agents run. On Windows, ripgrep and PowerShell 7 join the PATH where it lacks them. */
export function childEnv(
  env: Environment,
  platform: NodeJS.Platform,
  codexExecutable?: string,
  disk = thisDisk,
): Environment {
  const unset = switchedOn.filter((name) => envValue(env, name, platform) === undefined);
  const filled = { ...env, ...Object.fromEntries(unset.map((name) => [name, '1'])) };
  if (platform !== 'win32') return filled;

  const name = Object.keys(env).find((key) => key.toUpperCase() === 'PATH') ?? 'PATH';
  const entries = (env[name] ?? '').split(';').filter(Boolean);
  const isFile = (path: string) => disk.changedAt(path) !== undefined;
  const onPath = (file: string) =>
    entries.some((entry) => isFile(win32.join(entry.trim().replace(/^"|"$/g, ''), file)));
  const added = [
    onPath('rg.exe') ? undefined : ripgrepDir(env, codexExecutable, disk),
    onPath('pwsh.exe') ? undefined : pwsh7Dir(env, isFile),
  ];
  return { ...filled, [name]: [...entries, ...added].filter(Boolean).join(';') };
}

/** Codex ships ripgrep, though not in each of its version folders. */
function ripgrepDir(env: Environment, codexExecutable: string | undefined, disk: Disk): string | undefined {
  const newest = (folders: string[]) =>
    folders
      .flatMap((folder) => {
        const at = disk.changedAt(win32.join(folder, 'rg.exe'));
        return at === undefined ? [] : { folder, at };
      })
      .sort((a, b) => b.at - a.at)[0]?.folder;
  const newestBelow = (parent: string) => newest(disk.names(parent).map((name) => win32.join(parent, name)));
  const own = codexExecutable && win32.dirname(codexExecutable);
  const local = envValue(env, 'LOCALAPPDATA', 'win32');
  const nearCodex = own ? (newest([own]) ?? newestBelow(win32.dirname(own))) : undefined;
  return nearCodex ?? (local ? newestBelow(win32.join(local, 'OpenAI/Codex/bin')) : undefined);
}
