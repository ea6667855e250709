import { readFileSync } from 'node:fs';
import { uptime } from 'node:os';
import { attempt } from '../../common/attempt.ts';
import { asNumber, asObject, asText } from '../../common/json.ts';
import { minuteMs, secondMs } from '../../common/time/durations.ts';
import type { ProcessLease } from './process-lease.ts';
import type { ProcessSystem } from './process-system.ts';
import { processStarts } from './process-tree.ts';

const namespace = 'running-processes';
const leftNamespace = 'left-processes';
/** The system tells a start in whole seconds. */
const slackMs = 3 * secondMs;

interface Recorded {
  pid: number;
  startedAt: number;
  /** The runtime that started it. */
  runtime: number;
  birth: string;
}

/** A command that has ended, and may have left programs running in its process group. */
export interface EndedCommand {
  pid: number;
  startedAt: number;
  endedAt: number;
}

/** Where the record is kept: entries by namespace and key. */
interface Entries {
  list(namespace: string): { key: string; value: unknown }[];
  set(namespace: string, key: string, value: unknown, at: number): void;
  delete(namespace: string, key: string): unknown;
}

/** What runs for this company, kept for the next runtime: a crash ends none of it. A failure costs only that. */
export class RunningRecord {
  constructor(
    private readonly kv: Entries,
    /** A copy of the company elsewhere has the record too, and must leave these alone. */
    private readonly folder: string,
    private readonly runtime = process.pid,
  ) {}

  began({ pid, startedAt }: Pick<ProcessLease, 'pid' | 'startedAt'>): void {
    if (!pid) return;
    const { folder, runtime } = this;
    const birth = linuxBirth(pid)?.birth;
    attempt(() => this.kv.set(namespace, String(pid), { startedAt, folder, runtime, birth }, startedAt));
  }

  ended({ pid }: Pick<ProcessLease, 'pid'>): void {
    if (pid) attempt(() => this.kv.delete(namespace, String(pid)));
  }

  /** What it left running goes on after this runtime, too. */
  left({ pid, startedAt, endedAt }: EndedCommand): void {
    attempt(() =>
      this.kv.set(leftNamespace, String(pid), { startedAt, endedAt, folder: this.folder, boot: bootAt() }, endedAt),
    );
  }

  forgetLeft(pid: number): void {
    attempt(() => this.kv.delete(leftNamespace, String(pid)));
  }

  leftByCommands(): EndedCommand[] {
    return this.kv.list(leftNamespace).flatMap(({ key, value }) => {
      const { startedAt, endedAt, folder, boot } = asObject(value);
      if (folder !== this.folder) return [];
      if (Math.abs((asNumber(boot) ?? 0) - bootAt()) < minuteMs)
        return { pid: Number(key), startedAt: asNumber(startedAt) ?? 0, endedAt: asNumber(endedAt) ?? 0 };
      this.forgetLeft(Number(key));
      return [];
    });
  }

  list(): Recorded[] {
    return this.kv.list(namespace).flatMap(({ key, value }) => {
      const { startedAt, folder, runtime, birth } = asObject(value);
      const pid = Number(key);
      // A signal to 0 or 1 may reach more than one process.
      if (folder !== this.folder || String(pid) !== key || pid <= 1) return [];
      return { pid, startedAt: asNumber(startedAt) ?? 0, runtime: asNumber(runtime) ?? 0, birth: asText(birth) };
    });
  }
}

/**
 * Those that run on without their runtime. An id may be another program's by now, and a runtime that lives, such as one
 * whose lock was lost, keeps what it started.
 */
export async function leftRunning(system: ProcessSystem, recorded: readonly Recorded[]): Promise<number[]> {
  if (recorded.length === 0) return [];
  const isLeft = system.platform === 'linux' ? isLeftOnLinux : await leftByTime(system);
  return recorded.filter(isLeft).map(({ pid }) => pid);
}

function isLeftOnLinux({ pid, runtime, birth }: Recorded): boolean {
  const seen = linuxBirth(pid);
  return seen?.birth === birth && seen.parent !== runtime;
}

async function leftByTime(system: ProcessSystem): Promise<(recorded: Recorded) => boolean> {
  const running = await processStarts(system);
  return ({ pid, startedAt, runtime }) => {
    const seen = running.get(pid);
    // A start that could not be read is not the same.
    const isSame = seen && Math.abs(seen.start - startedAt) <= slackMs;
    if (!isSame) return false;
    // Windows names a parent that is gone, whose id a younger process may have.
    const parent = seen.parent === runtime ? running.get(runtime) : undefined;
    return !parent || parent.start > seen.start;
  };
}

function bootAt(): number {
  return Date.now() - uptime() * secondMs;
}

/** Which boot and which tick of it a process began in: no other has these with its id, however the clock is set. */
function linuxBirth(pid: number): { birth: string; parent: number } | undefined {
  return attempt(() => {
    const boot = readFileSync('/proc/sys/kernel/random/boot_id', 'utf8').trim();
    // The name before these fields may hold anything.
    const fields = readFileSync(`/proc/${pid}/stat`, 'utf8')
      .replace(/^.*\) /s, '')
      .split(' ');
    const [state, parent, tick] = [fields[0], fields[1], fields[19]];
    return state === 'Z' ? undefined : { birth: `${boot} ${tick}`, parent: Number(parent) };
  });
}
