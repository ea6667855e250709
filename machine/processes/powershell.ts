import { existsSync } from 'node:fs';
import { win32 } from 'node:path';
import { envValue } from '../files/platform.ts';

export interface Launch {
  file: string;
  args: string[];
}

const powershellPrelude =
  "$ProgressPreference = 'SilentlyContinue'; [Console]::OutputEncoding = [Text.UTF8Encoding]::new($false); $OutputEncoding = [Console]::OutputEncoding";

export function powershellCommand(
  script: string,
  env: Readonly<NodeJS.ProcessEnv>,
  exists: (path: string) => boolean = existsSync,
): Launch {
  const folder = pwsh7Dir(env, exists);
  const systemRoot = envValue(env, 'SystemRoot', 'win32') ?? 'C:\\Windows';
  return {
    file: folder
      ? win32.join(folder, 'pwsh.exe')
      : win32.join(systemRoot, 'System32/WindowsPowerShell/v1.0/powershell.exe'),
    args: [
      '-NoProfile',
      '-NonInteractive',
      '-ExecutionPolicy',
      'Bypass',
      '-Command',
      `${powershellPrelude}\n${wrapScript(script)}`,
    ],
  };
}

/** The folder of PowerShell 7, when it is installed. */
export function pwsh7Dir(
  env: Readonly<NodeJS.ProcessEnv>,
  exists: (path: string) => boolean = existsSync,
): string | undefined {
  const under = (variable: string, folder: string) => {
    const base = envValue(env, variable, 'win32');
    return base ? [win32.join(base, folder)] : [];
  };
  const onPath = (envValue(env, 'PATH', 'win32') ?? '').split(';').map((entry) => entry.trim().replace(/^"|"$/g, ''));
  const folders = [
    ...onPath,
    ...under('PROGRAMFILES', 'PowerShell/7'),
    ...under('LOCALAPPDATA', 'Microsoft/powershell'),
  ];
  return folders.find((folder) => folder && exists(win32.join(folder, 'pwsh.exe')));
}

/** Encoded, no quoting can change the script. It is parsed alone first, and a failing last command gives exit code 1. */
function wrapScript(script: string): string {
  const decoded = `[Text.Encoding]::Unicode.GetString([Convert]::FromBase64String('${Buffer.from(script, 'utf16le').toString('base64')}'))`;
  return `. ([ScriptBlock]::Create([ScriptBlock]::Create(${decoded}).ToString() + [char]10 + [char]10 + 'if (-not $?) { exit 1 }'))`;
}
