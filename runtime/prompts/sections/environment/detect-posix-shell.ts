import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { win32 } from 'node:path';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { envValue, liesWithin } from '../../../../machine/files/platform.ts';
import type { Environment } from '../../../outside/addresses.ts';

export interface PosixShell {
  kind: 'git-bash' | 'wsl' | 'none';
  gitBash: 'ok' | 'blocked' | 'failed' | 'missing';
  distro?: string;
  /** The program and the arguments that start bash. */
  command?: string[];
}

interface ProbeResult {
  /** Absent when the program did not start or had to be ended. */
  code?: number;
  output: Buffer;
}

interface ShellMachine {
  env: Environment;
  platform?: NodeJS.Platform;
  run?(file: string, args: string[], env: Environment): Promise<ProbeResult>;
  exists?(path: string): boolean;
}

const blockedBySmartAppControl = 0xc0e90002;
const maxChunks = 64;

/** Which bash runs on a Windows PC: Git's, else that of WSL. Nothing on other platforms. */
export async function detectPosixShell(machine: ShellMachine): Promise<PosixShell | undefined> {
  const { env, platform = process.platform, run = probe, exists = existsSync } = machine;
  if (platform !== 'win32') return undefined;
  const ask = (file: string, ...args: string[]) => run(file, args, env).catch(() => undefined);

  const bash = findGitBash(env, exists);
  const code = bash ? (await ask(bash, '-c', 'exit 0'))?.code : undefined;
  if (bash && code === 0) return { kind: 'git-bash', gitBash: 'ok', command: [bash] };
  const failure = (code ?? 0) >>> 0 === blockedBySmartAppControl ? 'blocked' : 'failed';
  const gitBash = bash ? failure : 'missing';

  const wsl = win32.join(systemRoot(env), 'System32', 'wsl.exe');
  const listed = exists(wsl) ? await ask(wsl, '-l', '-q') : undefined;
  const distro = listed?.code === 0 && firstDistribution(listed.output);
  if (!distro) return { kind: 'none', gitBash };
  return { kind: 'wsl', gitBash, distro, command: [wsl, '-d', distro, '-e', 'bash'] };
}

function findGitBash(env: Environment, exists: (path: string) => boolean): string | undefined {
  const variable = (name: string) => unquoted(envValue(env, name, 'win32') ?? '');
  const gitFolders = (envValue(env, 'PATH', 'win32') ?? '')
    .split(';')
    .map(unquoted)
    .filter((entry) => entry && !liesWithin(systemRoot(env), entry, 'win32') && exists(win32.join(entry, 'git.exe')));
  const localPrograms = variable('LOCALAPPDATA') && win32.join(variable('LOCALAPPDATA'), 'Programs');
  const installs = presentTexts([variable('ProgramFiles'), variable('ProgramFiles(x86)'), localPrograms]);
  return [
    variable('CLAUDE_CODE_GIT_BASH_PATH'),
    ...gitFolders.flatMap((folder) => ['..', '../..'].map((up) => win32.join(folder, up, 'bin/bash.exe'))),
    ...installs.map((folder) => win32.join(folder, 'Git/bin/bash.exe')),
  ].find((path) => win32.isAbsolute(path) && exists(path));
}

function unquoted(text: string): string {
  return text.trim().replace(/^"|"$/g, '');
}

function systemRoot(env: Environment): string {
  return envValue(env, 'SystemRoot', 'win32') || 'C:\\Windows';
}

/** wsl.exe writes UTF-16 unless it was told otherwise. */
function firstDistribution(output: Buffer): string | undefined {
  return output
    .toString(output[1] === 0 ? 'utf16le' : 'utf8')
    .replaceAll('\0', '')
    .split('\n')
    .map((line) => line.trim())
    .find((line) => line && !/^docker-desktop/i.test(line));
}

function probe(file: string, args: string[], env: Environment): Promise<ProbeResult> {
  return new Promise((resolve, reject) => {
    const chunks: Buffer[] = [];
    const child = spawn(file, args, {
      env,
      windowsHide: true,
      stdio: ['ignore', 'pipe', 'ignore'],
      timeout: 15 * secondMs,
    });
    child.stdout.on('data', (chunk: Buffer) => chunks.length < maxChunks && chunks.push(chunk));
    child.on('error', reject);
    child.on('close', (code) => resolve({ code: code ?? undefined, output: Buffer.concat(chunks) }));
  });
}
