import { readFileSync, statSync } from 'node:fs';
import { attempt } from '../../../common/attempt.ts';

const setUserId = 0o4000;

/** Whether the app may ask for the system's password, and runs from the package that it would replace. */
export function canInstallDeb(executable: string): boolean {
  return (
    attempt(() => {
      const { uid, mode } = statSync('/usr/bin/pkexec');
      const mayRise = /^NoNewPrivs:\s*0$/m.test(readFileSync('/proc/self/status', 'utf8'));
      const installed = readFileSync('/var/lib/dpkg/info/tamsel.list', 'utf8').split('\n');
      return uid === 0 && (mode & setUserId) !== 0 && mayRise && installed.includes(executable);
    }) ?? false
  );
}
