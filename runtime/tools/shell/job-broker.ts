// On Windows the desktop broker can wrap one shell job, so that ending the broker ends all that the job started.
import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Launch } from '../../../machine/processes/powershell.ts';
import type { Services } from '../../services.ts';

const mode = 'shell-job-v1';
const capable = new Map<string, boolean>();

export function shellJobBroker({ host, paths, outside }: Services): string | undefined {
  if (!host.app.packaged && outside.env.TAMSEL_SHELL_JOB_TEST !== '1') return undefined;
  const path = join(
    paths.resources.replace(/\.asar(?=[\\/]|$)/, '.asar.unpacked'),
    'broker',
    'TamselDesktopBroker.exe',
  );
  return existsSync(path) && brokerCapable(path) ? path : undefined;
}

export function brokerArgs({ file, args }: Launch): string[] {
  return [mode, file, ...args];
}

function brokerCapable(path: string): boolean {
  const known = capable.get(path);
  if (known !== undefined) return known;
  const { status, stdout } = spawnSync(path, [mode, '--capability'], {
    cwd: dirname(path),
    stdio: ['ignore', 'pipe', 'ignore'],
    encoding: 'utf8',
    windowsHide: true,
    timeout: 3000,
    maxBuffer: 4096,
  });
  const answer = status === 0 && stdout.trim() === `tamsel-${mode}`;
  capable.set(path, answer);
  return answer;
}
