import { accessSync, constants, statSync } from 'node:fs';
import { posix, win32 } from 'node:path';
import { attempt } from '../../../../../common/attempt.ts';
import { OstrelError } from '../../../../../common/errors.ts';
import { envValue } from '../../../../../machine/files/platform.ts';
import { shellQuoted } from '../../../../ot/launcher-texts.ts';
import type { Environment } from '../../../../outside/addresses.ts';

export interface Command {
  command: string;
  args: string[];
  /** Set on top of the inherited environment. */
  variables: Environment;
}

type TerminalJob = Command & { title: string; cwd?: string };

const terminals = ['x-terminal-emulator', 'gnome-terminal', 'konsole', 'xterm'];
const shellScript = `"$@"; printf '\\n%s' 'Press Enter to close this window.'; read -r line`;
const appleScript = [
  'on run argv',
  'tell application "Terminal"',
  'activate',
  'do script (item 1 of argv)',
  'end tell',
  'end run',
];
const windowScript = [
  '$Host.UI.RawUI.WindowTitle = $env:OSTREL_TERMINAL_TITLE',
  '$start = New-Object System.Diagnostics.ProcessStartInfo',
  '$start.FileName = $env:OSTREL_TERMINAL_EXE',
  '$start.Arguments = $env:OSTREL_TERMINAL_ARGS',
  '$start.UseShellExecute = $false',
  '[System.Diagnostics.Process]::Start($start).WaitForExit()',
  "Write-Host ''",
  "Read-Host 'Press Enter to close this window'",
].join('\n');

/** What to start so that the job runs in a window that the person sees. No part of the job is read as script. */
export function terminalCommand(job: TerminalJob, env: Environment, platform = process.platform): Command {
  if (platform === 'win32') return windowsTerminal(job, env);
  const { command, args, variables, title, cwd } = job;
  const words = ['env', ...Object.entries(variables).map(([name, value]) => `${name}=${value}`), command, ...args];
  if (platform === 'darwin') {
    const line = `${cwd ? `cd ${shellQuoted(cwd)} && ` : ''}${words.map(shellQuoted).join(' ')}`;
    return { command: '/usr/bin/osascript', args: [...appleScript.flatMap((step) => ['-e', step]), line], variables };
  }
  const terminal = findTerminal(env);
  const name = posix.basename(terminal);
  const lead = name === 'gnome-terminal' ? ['--'] : name === 'konsole' ? ['-e'] : ['-T', title, '-e'];
  return { command: terminal, args: [...lead, 'sh', '-c', shellScript, 'sh', ...words], variables };
}

export function system32Path(env: Environment, file: string): string {
  return win32.join(envValue(env, 'SystemRoot', 'win32') || 'C:\\Windows', 'System32', file);
}

function findTerminal(env: Environment): string {
  const folders = (env.PATH ?? '').split(':').filter((folder) => posix.isAbsolute(folder));
  const found = terminals.flatMap((name) => folders.map((folder) => posix.join(folder, name))).find(isProgram);
  if (found) return found;
  throw new OstrelError(
    'unavailable',
    'No terminal app was found to open the sign-in. Install a terminal (for example xterm) and try again.',
  );
}

function isProgram(path: string): boolean {
  return !!attempt(() => {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  });
}

/** The first PowerShell is hidden, like every child of the runtime; the one it starts has the window. */
function windowsTerminal({ command, args, variables, title }: TerminalJob, env: Environment): Command {
  const encoded = (script: string) => Buffer.from(script, 'utf16le').toString('base64');
  const opener = `Start-Process -FilePath (Join-Path $PSHOME 'powershell.exe') -WindowStyle Normal -Wait -ArgumentList '-NoProfile','-EncodedCommand','${encoded(windowScript)}'`;
  return {
    command: system32Path(env, 'WindowsPowerShell/v1.0/powershell.exe'),
    args: ['-NoProfile', '-NonInteractive', '-EncodedCommand', encoded(opener)],
    variables: {
      ...variables,
      OSTREL_TERMINAL_TITLE: title,
      OSTREL_TERMINAL_EXE: command,
      OSTREL_TERMINAL_ARGS: args.map(windowsArgument).join(' '),
    },
  };
}

function windowsArgument(text: string): string {
  return /^[^\s"]+$/.test(text) ? text : `"${text.replace(/(\\*)"/g, '$1$1\\"').replace(/(?<!\\)\\+$/, '$&$&')}"`;
}
