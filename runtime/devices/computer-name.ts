import { execFileSync } from 'node:child_process';
import { hostname } from 'node:os';

/** The name that a new PC gets: on macOS the one the person gave it, elsewhere its host name. */
export function computerName(platform = process.platform, host = hostname(), ask = askMacName): string {
  if (platform !== 'darwin') return host;
  return ask().trim().slice(0, 80) || host.replace(/\.local$/i, '') || host;
}

function askMacName(): string {
  try {
    return execFileSync('scutil', ['--get', 'ComputerName'], {
      encoding: 'utf8',
      timeout: 1000,
      stdio: ['ignore', 'pipe', 'ignore'],
    });
  } catch {
    return '';
  }
}
