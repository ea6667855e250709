import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { throwUnavailable } from '../../../common/errors.ts';
import { secondMs } from '../../../common/time/durations.ts';
import type { Environment } from '../../outside/addresses.ts';
import type { HelperProgram } from './helper-process.ts';

interface Place {
  resources: string;
  env: Environment;
}

const linuxProgram = fileURLToPath(new URL('../hands/hands.js', import.meta.url));

/** `secure`: on Windows, the one that leaves the lock screen and the system's own prompts alone. */
export function helperProgram(platform: NodeJS.Platform, { resources, env }: Place, secure = false): HelperProgram {
  const file = (...path: string[]) => unpacked(join(resources, 'computer', ...path));
  switch (platform) {
    case 'linux':
      return {
        // This is Node.js, or a desktop app that can be it.
        command: process.execPath,
        args: [unpacked(linuxProgram)],
        env: process.versions.electron ? { ...env, ELECTRON_RUN_AS_NODE: '1' } : env,
        startTimeoutMs: 20 * secondMs,
        startFailure: startFailure(
          'Linux',
          'it needs an X11 screen and the package at-spi2-core (the desktop accessibility stack).',
        ),
      };
    case 'darwin':
      return {
        command: file('darwin', 'tamsel-mac-helper'),
        env,
        startTimeoutMs: 15 * secondMs,
        startFailure: startFailure(
          'macOS',
          'it is part of the app and may be missing or not allowed to run (reinstall the app).',
        ),
      };
    case 'win32':
      return {
        command: 'powershell.exe',
        args: [
          '-NoLogo',
          '-NoProfile',
          '-NonInteractive',
          '-ExecutionPolicy',
          'Bypass',
          '-File',
          file('windows-helper.ps1'),
          ...(secure ? ['-DefaultDesktopOnly'] : []),
        ],
        env,
        startTimeoutMs: 45 * secondMs,
        startFailure: {
          ...startFailure('Windows', ''),
          exit: 'The Windows computer-use helper could not start (PowerShell is blocked or failed).',
        },
      };
    default:
      return throwUnavailable(`There is no computer-use helper for ${platform}.`);
  }
}

function startFailure(system: string, why: string): HelperProgram['startFailure'] {
  const helper = `The ${system} computer-use helper`;
  return {
    exit: `${helper} could not start: ${why}`,
    timeout: `${helper} did not start in time.`,
    repeated: `${helper} failed to start several times. Try again in a minute.`,
  };
}

/** No other program finds a file in the app's packed archive. */
function unpacked(path: string): string {
  return path.replace(/\.asar(?=[\\/])/, '.asar.unpacked');
}
