import { mkdirSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { attempt } from '../../../common/attempt.ts';
import { systemErrorCode } from '../../../common/errors.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';
import { type Spawn, spawnProcess } from '../../../machine/processes/spawn-process.ts';
import { UpdateError } from '../updater.ts';

/** A program that waits for the end of this process, puts the update into its place and starts the app again. */
export interface HelperLaunch {
  command: string;
  args: string[];
  cwd: string;
  env?: Record<string, string>;
  /** The arguments are a command line already. */
  verbatim?: boolean;
  /** The program only starts a script that runs on, and says by its exit code whether that worked. */
  handoff?: boolean;
  /** What the desktop's log says once the app has let go of everything. The helper waits for it. */
  quitReadyLine?: string;
  /** Written before the start. */
  script?: { file: string; text: string };
  /** Held by the company whose helper installs, where several share the program. */
  lock?: string;
}

export interface HelperOutcome {
  started(): void;
  failed(error: unknown): void;
  ended?(): void;
}

interface Around {
  logs: string;
  env?: NodeJS.ProcessEnv;
  spawn?: Spawn;
  timers?: Timers;
}

const handoffMs = 90 * secondMs;
/** No helper works for as long as this. */
const deadLockMs = 30 * minuteMs;

/** Fails, or calls `failed`, when the helper does not run. */
export function runHelper(launch: HelperLaunch, around: Around, outcome: HelperOutcome): void {
  const { logs, env = process.env, spawn = spawnProcess, timers = unrefTimers } = around;
  mkdirSync(logs, { recursive: true });
  if (launch.script) writeFileSync(launch.script.file, launch.script.text);
  const isOurs = launch.lock !== undefined && takeLock(launch.lock);
  const release = () => {
    if (isOurs) attempt(() => rmSync(launch.lock ?? '', { recursive: true }));
  };
  const failed = (error: unknown) => {
    release();
    outcome.failed(error);
  };
  const isAfterAnother = launch.lock !== undefined && !isOurs;
  try {
    const child = spawn(launch.command, launch.args, {
      cwd: launch.cwd,
      env: { ...withoutUpdateNames(env), ...launch.env, ...(isAfterAnother && { TAMSEL_UPDATE_AFTER: '1' }) },
      detached: !launch.handoff,
      stdio: 'ignore',
      windowsVerbatimArguments: launch.verbatim,
      windowsHide: true,
    });
    child.once('error', failed);
    if (launch.handoff) {
      child.once('exit', (code) => {
        if (code !== 0) return failed(new UpdateError(`HANDOFF_EXIT_${code ?? 'SIGNAL'}`, 'hand-over failed'));
        outcome.started();
        timers.set(() => outcome.ended?.(), handoffMs);
      });
    } else {
      child.once('spawn', () => {
        child.unref();
        outcome.started();
      });
      child.once('exit', () => outcome.ended?.());
    }
  } catch (error) {
    release();
    throw error;
  }
}

function withoutUpdateNames(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  return Object.fromEntries(Object.entries(env).filter(([name]) => !/^TAMSEL_UPDATE_/i.test(name)));
}

/** One that a crashed run left behind is taken over. */
function takeLock(lock: string): boolean {
  if (makeFolder(lock)) return true;
  const aside = `${lock}.${process.pid}`;
  const isDead = () => Date.now() - statSync(lock).mtimeMs > deadLockMs;
  return Boolean(
    attempt(() => {
      if (!isDead()) return false;
      renameSync(lock, aside);
      rmSync(aside, { recursive: true });
      return makeFolder(lock);
    }),
  );
}

function makeFolder(path: string): boolean {
  try {
    mkdirSync(path);
    return true;
  } catch (error) {
    if (systemErrorCode(error) === 'EEXIST') return false;
    throw error;
  }
}
