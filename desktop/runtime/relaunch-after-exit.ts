import { spawn } from 'node:child_process';
import { dirname } from 'node:path';

interface Relaunch {
  platform: NodeJS.Platform;
  /** The process that ends first. */
  pid: number;
  execPath: string;
  args: string[];
  /** Where the app runs as an AppImage, that file. */
  appImage?: string;
  /** The system's own way, where it has one. */
  relaunch?(program: { execPath: string; args: string[] }): void;
}

/** Gives up after a minute. */
export const waitScript = `pid=$1; shift; checks=0
while kill -0 "$pid" 2>/dev/null; do
  checks=$((checks + 1)); [ "$checks" -gt 300 ] && exit 3
  sleep 0.2
done
exec "$@"`;

/** Starts the app again once this process has ended. Fails when the helper that waits for that did not start. */
export function relaunchAfterExit({ platform, pid, execPath, args, appImage, relaunch }: Relaunch): void {
  if (platform !== 'linux' && relaunch) {
    relaunch({ execPath, args });
    return;
  }
  const helper = spawn('/bin/sh', ['-c', waitScript, 'tamsel-relaunch', String(pid), execPath, ...args], {
    cwd: appImage && dirname(appImage),
    detached: true,
    stdio: 'ignore',
  });
  helper.on('error', () => {});
  if (helper.pid === undefined) throw new Error('The restart helper did not start.');
  helper.unref();
}
