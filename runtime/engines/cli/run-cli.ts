import { secondMs } from '../../../common/time/durations.ts';
import { unrefTimers } from '../../../common/time/timers.ts';
import type { LeaseOptions, ProcessLease } from '../../../machine/processes/process-lease.ts';
import type { ProcessSupervisor } from '../../../machine/processes/process-supervisor.ts';

/** An installed program. Every command line is `command`, then `prefixArgs`, then its own arguments. */
export interface CliExecutable {
  command: string;
  prefixArgs: string[];
  /** The file that was found, which may be a shim. */
  path: string;
}

export interface RunCliOptions extends Partial<Pick<LeaseOptions, 'owner' | 'env' | 'cwd' | 'group'>> {
  stdin?: string;
  timeoutMs?: number;
  /** The characters kept of each output. */
  maxBytes?: number;
  /** Ends the run as a success once the output so far holds the answer. */
  until?(stdout: string): boolean;
  /** The child gets this long to end by itself, instead of being killed. */
  graceMs?: number;
  signal?: AbortSignal;
}

export interface CliResult {
  /** Null when the run timed out, was aborted or could not start. */
  code: number | null;
  stdout: string;
  stderr: string;
  timedOut: boolean;
}

/** Runs a short command. Fails only when the supervisor refuses the start. */
export async function runCli(
  supervisor: ProcessSupervisor,
  { command, prefixArgs }: CliExecutable,
  args: readonly string[],
  options: RunCliOptions = {},
): Promise<CliResult> {
  const { owner = 'cli', env, cwd, group, stdin, graceMs } = options;
  const start: LeaseOptions = {
    command,
    args: [...prefixArgs, ...args],
    owner,
    env,
    cwd,
    kind: 'light',
    stdio: [stdin === undefined ? 'ignore' : 'pipe', 'pipe', 'pipe'],
  };
  const lease = group ? await supervisor.spawnAlone({ ...start, group }) : supervisor.spawn(start);
  const result = await outcome(lease, options);
  if (graceMs === undefined) await lease.release();
  else {
    if (!result.timedOut) lease.child.stdin?.end();
    void lease.releaseAfter(graceMs);
  }
  return result;
}

function outcome({ child }: ProcessLease, options: RunCliOptions): Promise<CliResult> {
  const { stdin, timeoutMs = 10 * secondMs, maxBytes = 32_768, until, graceMs, signal } = options;
  const kept = { stdout: '', stderr: '' };
  return new Promise((resolve) => {
    const end = (code: number | null, timedOut = false) => {
      unrefTimers.clear(timer);
      signal?.removeEventListener('abort', fail);
      resolve({ code, ...kept, timedOut });
    };
    const fail = () => end(null);
    const timer = unrefTimers.set(() => end(null, true), timeoutMs);
    for (const name of ['stdout', 'stderr'] as const) {
      child[name]?.setEncoding('utf8').on('data', (chunk: string) => {
        kept[name] += chunk.slice(0, maxBytes - kept[name].length);
        if (name !== 'stdout' || !until?.(kept.stdout)) return;
        end(0);
        // An answer that comes after the time limit still lets the child go.
        if (graceMs !== undefined) child.stdin?.end();
      });
    }
    child.once('error', fail).once('close', (code) => end(child.pid === undefined ? null : code));
    signal?.addEventListener('abort', fail);
    if (signal?.aborted) fail();
    else if (stdin !== undefined) child.stdin?.write(stdin);
  });
}
