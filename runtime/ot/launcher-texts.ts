import { posix, win32 } from 'node:path';
import { otVariables } from './variables.ts';

interface Launch {
  executable: string;
  entry: string;
  /** Where the launchers lie: `bin` in the data folder. */
  folder: string;
}

const comment = "Tamsel's ot client, kept up to date by the app (changes here are replaced).";

/** The launcher files by name. Each calls the company in whose data folder it lies. */
export function cliLauncherTexts(launch: Launch, platform: NodeJS.Platform): Record<string, string> {
  if (platform === 'win32') return { ot: forGitBash(launch), 'ot.cmd': forCmd(launch) };
  const { executable, entry, folder } = launch;
  return {
    ot: lines(
      '#!/bin/sh',
      `# ${comment}`,
      `export ${otVariables.data}=${shellQuoted(posix.dirname(folder))}`,
      `exec ${shellQuoted(executable)} ${shellQuoted(entry)} "$@"`,
    ),
  };
}

// On Windows paths are relative where they can be, which keeps a user's name in any script out of the files.
function forGitBash({ executable, entry, folder }: Launch): string {
  const word = (path: string) => {
    const way = win32.relative(folder, path).replaceAll('\\', '/');
    return win32.isAbsolute(way) ? shellQuoted(way) : `"$d"${shellQuoted(`/${way}`)}`;
  };
  return lines(
    '#!/bin/sh',
    `# ${comment}`,
    'case "$0" in */*) d=$(dirname "$0") ;; *) d=. ;; esac',
    'd=$(CDPATH= cd "$d" && pwd -W)',
    `export ${otVariables.data}="$d/.."`,
    `exec ${word(executable)} ${word(entry)} "$@"`,
  );
}

function forCmd({ executable, entry, folder }: Launch): string {
  const word = (path: string) => {
    const way = win32.relative(folder, path).replaceAll('%', '%%');
    return win32.isAbsolute(way) ? `"${way}"` : `"%~dp0${way}"`;
  };
  return lines(
    '@echo off',
    `rem ${comment}`,
    'setlocal',
    `set "${otVariables.data}=%~dp0.."`,
    `${word(executable)} ${word(entry)} %*`,
  );
}

export function shellQuoted(text: string): string {
  return `'${text.replaceAll("'", "'\\''")}'`;
}

function lines(...all: string[]): string {
  return `${all.join('\n')}\n`;
}
