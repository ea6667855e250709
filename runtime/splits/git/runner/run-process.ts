import { randomUUID } from 'node:crypto';
import { closeSync, fstatSync, readSync, unlinkSync } from 'node:fs';
import { constants, setPriority } from 'node:os';
import { join } from 'node:path';
import { attempt } from '../../../../common/attempt.ts';
import { errorText } from '../../../../common/errors.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { openSync } from '../../../../machine/files/open-file.ts';
import type { ProcessSystem } from '../../../../machine/processes/process-system.ts';
import { TreeKiller } from '../../../../machine/processes/tree-killer.ts';

/** How one git process ended. */
export interface GitResult {
  /** Absent when it did not start, or was stopped. */
  code?: number;
  stdout: string;
  stderr: string;
  timedOut: boolean;
  /** Set when one of the two was cut. */
  truncated?: true;
}

interface ProcessOptions {
  cwd: string;
  env: NodeJS.ProcessEnv;
  timeoutMs: number;
  /** For each of the two streams. */
  maxBytes?: number;
  signal?: AbortSignal;
}

/** Never fails: whatever goes wrong is in the result. */
export function runProcess(
  system: ProcessSystem,
  command: string,
  args: readonly string[],
  { cwd, env, timeoutMs, maxBytes = 2 * mebibyte, signal }: ProcessOptions,
): Promise<GitResult> {
  const outputs: OutputFile[] = [];
  return new Promise((resolve) => {
    const settle = (code: number | null, timedOut: boolean, problem = '') => {
      const [stdout, stderr] = outputs.splice(0).map((output) => output.take(maxBytes));
      resolve({
        ...(code !== null && !timedOut && { code }),
        stdout: stdout?.text ?? '',
        stderr: (stderr?.text ?? '') + problem,
        timedOut,
        ...((stdout?.truncated || stderr?.truncated) && { truncated: true }),
      });
    };

    // A group of its own, so that it ends together with the programs it started.
    const detached = system.platform !== 'win32';
    const child = attemptStart(() => {
      for (const _ of ['stdout', 'stderr']) outputs.push(new OutputFile(cwd));
      const stdio = ['ignore' as const, ...outputs.map(({ file }) => file)];
      return system.spawn(command, args, { cwd, env, detached, stdio, windowsHide: true });
    });
    if (typeof child === 'string') return settle(null, false, child);

    const { pid } = child;
    attempt(() => pid && setPriority(pid, constants.priority.PRIORITY_BELOW_NORMAL));
    let timedOut = false;
    let ending: Promise<unknown> | undefined;
    // Asked to end before it is made to: git then takes its lock files away.
    const end = () => {
      if (pid) ending ??= new TreeKiller(system).kill(pid, false).catch(() => child.kill('SIGKILL'));
    };
    const timer = setTimeout(() => {
      timedOut = true;
      end();
    }, timeoutMs);
    signal?.addEventListener('abort', end, { once: true });
    if (signal?.aborted) end();

    const ended = (code: number | null, problem?: string) => {
      clearTimeout(timer);
      signal?.removeEventListener('abort', end);
      settle(code, timedOut, problem);
    };
    child.on('error', (error) => ended(null, error.message));
    child.on('close', async (code) => {
      await ending;
      ended(code);
    });
  });
}

function attemptStart<T>(start: () => T): T | string {
  try {
    return start();
  } catch (error) {
    return errorText(error);
  }
}

/**
 * Takes what a process prints. A pipe would break when the runtime ends, and a merge with it, halfway through the
 * person's files; and it stays open as long as anything that git left running in the background.
 */
class OutputFile {
  readonly file: number;

  constructor(folder: string) {
    const path = join(folder, `git-${randomUUID()}`);
    this.file = openSync(path, 'wx+', 0o600);
    // It lives on without a name until it is closed.
    unlinkSync(path);
  }

  take(maxBytes: number): { text: string; truncated: boolean } {
    const { size } = fstatSync(this.file);
    const bytes = Buffer.alloc(Math.min(size, maxBytes));
    readSync(this.file, bytes, 0, bytes.length, 0);
    closeSync(this.file);
    return { text: bytes.toString('utf8'), truncated: size > maxBytes };
  }
}
