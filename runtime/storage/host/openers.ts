import { posix, win32 } from 'node:path';
import { tryParseUrl } from '../../../common/web-hosts.ts';
import { spawnProcess } from '../../../machine/processes/spawn-process.ts';

/** The command that opens something in the person's own program. */
interface Opener {
  command: string;
  args: string[];
  verbatim?: boolean;
}

export function addressOpener(address: string, platform = process.platform, env = process.env): Opener | undefined {
  const url = tryParseUrl(address);
  const schemes = platform === 'win32' ? ['http:', 'https:'] : ['http:', 'https:', 'mailto:'];
  if (!url || !schemes.includes(url.protocol)) return undefined;
  const target = url.href.replaceAll(' ', '%20').replaceAll('"', '%22');
  if (platform !== 'win32') return posixOpener(target, platform);
  const system32 = win32.join(windowsFolder(env), 'System32');
  return {
    command: win32.join(system32, 'rundll32.exe'),
    args: [`${win32.join(system32, 'url.dll')},FileProtocolHandler`, target],
  };
}

export function pathOpener(path: string, platform = process.platform, env = process.env): Opener | undefined {
  if (platform !== 'win32') return posix.isAbsolute(path) ? posixOpener(path, platform) : undefined;
  if (!win32.isAbsolute(path) || path.includes('"')) return undefined;
  return {
    command: win32.join(windowsFolder(env), 'explorer.exe'),
    args: [`"${win32.normalize(path)}"`],
    verbatim: true,
  };
}

/** Neither waited for nor reported on: a person who sees nothing open tries again. */
export function startOpener(opener: Opener | undefined): void {
  if (!opener) return;
  try {
    const options = { stdio: 'ignore', detached: true, windowsVerbatimArguments: opener.verbatim } as const;
    spawnProcess(opener.command, opener.args, options)
      .on('error', () => {})
      .unref();
  } catch {
    // Some failures to start are thrown instead of emitted.
  }
}

function posixOpener(target: string, platform: NodeJS.Platform): Opener {
  return { command: platform === 'darwin' ? 'open' : 'xdg-open', args: [target] };
}

function windowsFolder(env: NodeJS.ProcessEnv): string {
  return env.SystemRoot || 'C:\\Windows';
}
