import { execSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { minuteMs } from '../common/time/durations.ts';

/** Where this script may install packages (root on Debian) it does; elsewhere it says what is wanted, and ends. */
export function installPackages(names: readonly string[], wanted: string): void {
  if (process.getuid?.() !== 0 || !existsSync('/usr/bin/apt-get')) {
    console.error(wanted);
    process.exit(1);
  }
  execSync(`apt-get update && apt-get install -y --no-install-recommends ${names.join(' ')}`, {
    // A package that asks something gets no answer, where it would wait for one for ever.
    stdio: ['ignore', 'inherit', 'inherit'],
    timeout: 20 * minuteMs,
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
  });
}
