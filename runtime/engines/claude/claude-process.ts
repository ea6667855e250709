import type { JsonObject } from '../../../common/json.ts';
import { asObject } from '../../../common/json.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import { readJsonLines } from '../../../machine/processes/json-lines.ts';
import type { LeaseOptions, ProcessLease } from '../../../machine/processes/process-lease.ts';
import type { ProcessSupervisor } from '../../../machine/processes/process-supervisor.ts';

const drainMs = 2 * secondMs;

export const interruptWaitMs = 3 * secondMs;

export type Launch = Pick<LeaseOptions, 'command' | 'args' | 'cwd' | 'env'>;

export function spawnClaude(supervisor: ProcessSupervisor, owner: string, launch: Launch): ProcessLease {
  return supervisor.spawn({ ...launch, owner, kind: 'heavy', turn: true, stdio: ['pipe', 'pipe', 'ignore'] });
}

/** Hands on each output line. Resolves when no more will come, and says whether the stream broke. */
export function readOutput(lease: ProcessLease, onLine: (line: JsonObject) => void, maxLineChars?: number) {
  const { stdout } = lease.child;
  return new Promise<boolean>((resolve) => {
    if (!stdout) return resolve(true);
    const take = (value: unknown) => {
      lease.touch();
      onLine(asObject(value));
    };
    readJsonLines(stdout, take, () => resolve(true), maxLineChars);
    // The last lines may come after the exit; a child that lives on may hold the pipe open.
    const closed = new Promise((done) => stdout.once('close', done));
    void lease.exited.then(() => waitAtMost(drainMs, closed)).then(() => resolve(false));
  });
}
