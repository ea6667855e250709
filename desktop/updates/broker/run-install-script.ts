import { win32 } from 'node:path';
import { errorText } from '../../../common/errors.ts';
import { lastChars } from '../../../common/text/cut-text.ts';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';
import { type Spawn, spawnProcess } from '../../../machine/processes/spawn-process.ts';

/** "late": Windows still showed its question when the time was up. */
export type ScriptEnd = { code: number } | { problem: string } | { late: true };

/** The script prints it once the person has said Yes. */
const elevatedMark = 'TAMSEL-ELEVATED';

/** By its whole path: with administrator rights, no other program of this name may run. */
const powershell = win32.join(
  process.env.SystemRoot ?? 'C:\\Windows',
  'System32\\WindowsPowerShell\\v1.0\\powershell.exe',
);

export function runInstallScript(
  script: string,
  args: string[],
  { limitMs, spawn = spawnProcess, timers = unrefTimers }: { limitMs?: number; spawn?: Spawn; timers?: Timers } = {},
): Promise<ScriptEnd> {
  return new Promise((resolve) => {
    const options = ['-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass', '-File', script, ...args];
    const child = spawn(powershell, options, { stdio: ['ignore', 'pipe', 'ignore'] });
    const end = (how: ScriptEnd) => {
      timers.clear(timer);
      resolve(how);
    };
    const timer =
      limitMs === undefined
        ? undefined
        : timers.set(() => {
            end({ late: true });
            child.kill();
          }, limitMs);
    let said = '';
    child.stdout?.setEncoding('utf8').on('data', (text: string) => {
      said = lastChars(said + text, 4_096);
      if (said.includes(elevatedMark)) timers.clear(timer);
    });
    child.once('error', (error) => end({ problem: errorText(error) || 'PowerShell did not start' }));
    child.once('exit', (code) => end(code === null ? { problem: 'PowerShell was stopped' } : { code }));
  });
}
