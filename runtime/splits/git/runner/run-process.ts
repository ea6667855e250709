import { constants, setPriority } from 'node:os';
import { attempt } from '../../../../common/attempt.ts';
import { errorText } from '../../../../common/errors.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import type { ProcessSystem } from '../../../storage/processes/process-system.ts';
import { TreeKiller } from '../../../storage/processes/tree-killer.ts';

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
  return new Promise((resolve) => {
    // A group of its own, so that it ends together with the programs it started.
    const detached = system.platform !== 'win32';
    const child = attemptStart(() =>
      system.spawn(command, args, { cwd, env, detached, stdio: ['ignore', 'pipe', 'pipe'], windowsHide: true }),
    );
    if (typeof child === 'string') return resolve({ stdout: '', stderr: child, timedOut: false });

    const { pid } = child;
    attempt(() => pid && setPriority(pid, constants.priority.PRIORITY_BELOW_NORMAL));
    const [stdout, stderr] = [child.stdout, child.stderr].map((stream) => {
      const output = new CappedOutput(maxBytes);
      stream?.on('data', (chunk: Buffer) => output.add(chunk));
      return output;
    }) as [CappedOutput, CappedOutput];

    let timedOut = false;
    // Asked to end before it is made to: git then takes its lock files away.
    const end = () => void (pid && new TreeKiller(system).kill(pid, false).catch(() => child.kill('SIGKILL')));
    const timer = setTimeout(() => {
      timedOut = true;
      end();
    }, timeoutMs);
    signal?.addEventListener('abort', end, { once: true });
    if (signal?.aborted) end();

    const settle = (code: number | null, problem = '') => {
      clearTimeout(timer);
      signal?.removeEventListener('abort', end);
      resolve({
        ...(code !== null && !timedOut && { code }),
        stdout: stdout.text(),
        stderr: stderr.text() + problem,
        timedOut,
        ...((stdout.truncated || stderr.truncated) && { truncated: true }),
      });
    };
    child.on('error', (error) => settle(null, error.message));
    child.on('close', (code) => settle(code));
  });
}

function attemptStart<T>(start: () => T): T | string {
  try {
    return start();
  } catch (error) {
    return errorText(error);
  }
}

class CappedOutput {
  readonly #chunks: Buffer[] = [];
  #room: number;
  truncated = false;

  constructor(maxBytes: number) {
    this.#room = maxBytes;
  }

  add(chunk: Buffer): void {
    if (chunk.length > this.#room) this.truncated = true;
    if (this.#room > 0) this.#chunks.push(chunk.subarray(0, this.#room));
    this.#room = Math.max(0, this.#room - chunk.length);
  }

  text(): string {
    return Buffer.concat(this.#chunks).toString('utf8');
  }
}
