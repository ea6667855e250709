import { errorText } from '../../../common/errors.ts';
import { type Spawn, spawnProcess } from '../../../machine/processes/spawn-process.ts';

export interface WakeHelperStart {
  /** The app, which the helper starts. */
  exe: string;
  /** What starts this company. */
  args: string[];
  script?: string;
  /** A program of Windows. */
  helper?: string;
  dataDir: string;
  log(line: string): void;
  spawn?: Spawn;
}

/** Leaves a small process behind that starts the closed app for another device or for scheduled work. */
export function startWakeHelper(start: WakeHelperStart): boolean {
  const { helper, script, dataDir } = start;
  if (helper && startNativeWakeHelper(start, helper, dataDir)) return true;
  return script !== undefined && startScriptWakeHelper(start, script, dataDir);
}

export function startNativeWakeHelper(start: WakeHelperStart, helper: string, dataDir: string): boolean {
  const { exe, args, script, log } = start;
  const small = { COMPlus_gcConcurrent: '0', COMPlus_GCgen0size: '100000' };
  return leave(start, 'native wake helper', [helper, dataDir, '--app', exe, '--', ...args], small, (why) => {
    log(why);
    if (script) startScriptWakeHelper(start, script, dataDir);
  });
}

export function startScriptWakeHelper(start: WakeHelperStart, script: string, dataDir: string): boolean {
  const command = [process.execPath, script, dataDir, '--', start.exe, ...start.args];
  return leave(start, 'wake helper', command, {}, start.log);
}

function leave(
  { log, spawn = spawnProcess }: WakeHelperStart,
  name: string,
  [program = '', ...args]: string[],
  more: NodeJS.ProcessEnv,
  failed: (why: string) => void,
): boolean {
  const why = (error: unknown) => `${name} did not start: ${errorText(error)}`;
  try {
    const env = { ...process.env, ...more };
    const child = spawn(program, args, { detached: true, stdio: 'ignore', windowsHide: true, env });
    child.once('error', (error) => failed(why(error)));
    child.unref();
    log(`${name} started`);
    return true;
  } catch (error) {
    log(why(error));
    return false;
  }
}
