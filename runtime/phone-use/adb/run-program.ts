import type { Readable } from 'node:stream';
import { OstrelError } from '../../../common/errors.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import type { Environment } from '../../outside/addresses.ts';
import type { Services } from '../../services.ts';

export interface RunLimits {
  timeoutMs: number;
  /** Of its output. */
  maxBytes: number;
  /** Ends the program. */
  signal?: AbortSignal;
  /** What it reads, for whatever no other program may see among the arguments. */
  input?: string;
}

export interface ProgramResult {
  /** Nothing when it was ended before its own end. */
  code: number | undefined;
  stdout: Buffer;
  /** Its end. */
  stderr: string;
}

const drainMs = 2 * secondMs;
const keptErrors = 4000;

/** Runs adb or another program of the Android SDK to its end. */
export async function runProgram(
  supervisor: Services['supervisor'],
  { command, args, env }: { command: string; args: readonly string[]; env: Environment },
  { timeoutMs, maxBytes, signal, input }: RunLimits,
): Promise<ProgramResult> {
  signal?.throwIfAborted();
  const lease = supervisor.spawn({
    command,
    args,
    env,
    owner: 'adb',
    kind: 'light',
    stdio: [input === undefined ? 'ignore' : 'pipe', 'pipe', 'pipe'],
    idleMs: timeoutMs,
  });
  const { stdout, stderr, stdin } = lease.child;
  const stop = () => void lease.release();
  signal?.addEventListener('abort', stop);
  const kept: Buffer[] = [];
  let [size, errors] = [0, ''];
  stdout?.on('data', (chunk: Buffer) => {
    size += chunk.length;
    if (size <= maxBytes) kept.push(chunk);
    else stop();
  });
  stderr?.setEncoding('utf8').on('data', (chunk: string) => {
    errors = (errors + chunk).slice(-keptErrors);
  });
  const drained = Promise.all([ended(stdout), ended(stderr)]);
  stdin?.end(input);
  const code = await lease.exited;
  signal?.removeEventListener('abort', stop);
  if (lease.pid === undefined) throw new OstrelError('unavailable', 'adb could not be started.');
  // Something that it started may have the output open still.
  await waitAtMost(drainMs, drained);

  signal?.throwIfAborted();
  if (size > maxBytes) throw new OstrelError('conflict', 'The phone returned too much data.');
  if (code === undefined && size === 0) throw new OstrelError('timeout', 'The phone did not answer in time.');
  return { code, stdout: Buffer.concat(kept), stderr: errors };
}

function ended(stream: Readable | null): Promise<void> {
  return new Promise((resolve) => {
    if (stream) stream.once('close', resolve).once('end', resolve);
    else resolve();
  });
}
