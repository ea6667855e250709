import { randomUUID } from 'node:crypto';
import { tmpdir } from 'node:os';
import { win32 } from 'node:path';
import type { HelperLaunch } from './helper-launch.ts';
import { windowsScript } from './windows-script.ts';

interface WindowsUpdate {
  pid: number;
  installer: string;
  /** Its SHA-512 in hex. Missing for a build that the person brought. */
  sum?: string;
  exe: string;
  log: string;
  /** What starts this company again. */
  args: string[];
  now?: number;
}

const { dirname, join } = win32;

export function windowsHelper({ pid, installer, sum, exe, log, args, now = Date.now() }: WindowsUpdate): HelperLaunch {
  const attempt = randomUUID();
  const folder = dirname(installer);
  const lock = join(tmpdir(), 'tamsel-update.lock');
  return {
    command: 'cmd.exe',
    args: ['/d', '/c', 'start "" /b cmd.exe /d /c .\\update-helper.cmd'],
    cwd: folder,
    verbatim: true,
    handoff: true,
    quitReadyLine: `runtime stopped; update quitting: ${attempt}`,
    script: { file: join(folder, 'update-helper.cmd'), text: windowsScript },
    lock,
    env: {
      TAMSEL_UPDATE_ATTEMPT: attempt,
      TAMSEL_UPDATE_REQUESTED_AT: String(now),
      TAMSEL_UPDATE_MAIN_LOG: join(dirname(log), 'main.log'),
      TAMSEL_UPDATE_PID: String(pid),
      TAMSEL_UPDATE_INSTALLER: installer,
      ...(sum && { TAMSEL_UPDATE_SHA512: sum }),
      TAMSEL_UPDATE_SETUP: join(folder, 'tamsel-update-setup.exe'),
      TAMSEL_UPDATE_EXE: exe,
      TAMSEL_UPDATE_DIR: dirname(exe),
      TAMSEL_UPDATE_LOG: log,
      TAMSEL_UPDATE_ARGS: args.map(quoted).join(' '),
      TAMSEL_UPDATE_LOCK: lock,
    },
  };
}

/** Neither a path nor a company's id holds a quote. */
const quoted = (arg: string) => (/^[\w=.:\\/-]+$/.test(arg) ? arg : `"${arg}"`);
