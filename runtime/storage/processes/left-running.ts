import { attempt } from '../../../common/attempt.ts';
import { asNumber, asObject } from '../../../common/json.ts';
import { secondMs } from '../../../common/time/durations.ts';
import type { KvStore } from '../kv-store.ts';
import type { ProcessLease } from './process-lease.ts';

const namespace = 'running-processes';
/** The system tells a start in whole seconds. */
const slackMs = 3 * secondMs;

type Running = Pick<ProcessLease, 'pid' | 'startedAt'>;

/** What runs for this company, kept for the next runtime: a crash ends none of it. A failure costs only that. */
export class RunningRecord {
  constructor(
    private readonly kv: KvStore,
    /** A copy of the company elsewhere has the record too, and must leave these alone. */
    private readonly folder: string,
  ) {}

  began({ pid, startedAt }: Running): void {
    if (pid) attempt(() => this.kv.set(namespace, String(pid), { startedAt, folder: this.folder }, startedAt));
  }

  ended({ pid }: Running): void {
    if (pid) attempt(() => this.kv.delete(namespace, String(pid)));
  }

  list(): { pid: number; startedAt: number }[] {
    return this.kv.list(namespace).flatMap(({ key, value }) => {
      const { startedAt, folder } = asObject(value);
      return folder === this.folder ? { pid: Number(key), startedAt: asNumber(startedAt) ?? 0 } : [];
    });
  }
}

/** Process ids are given out again, and start times are not. */
export function isSameStart(recorded: number, seen: number | undefined): boolean {
  return seen !== undefined && Math.abs(seen - recorded) <= slackMs;
}
