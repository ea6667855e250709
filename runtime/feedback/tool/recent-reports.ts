import { SerialQueue } from '../../../common/serial-queue.ts';
import { oneLine } from '../../../common/text/cut-text.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { dayMs } from '../../../common/time/durations.ts';

const maxReports = 5;

interface RecentReport {
  at: number;
  key: string;
  id: string;
}

/** What one agent reported in the last 24 hours. */
interface AgentReports {
  reports: RecentReport[];
  queue: SerialQueue;
}

/** An agent files five reports a day, and each problem once. A restart forgets them. */
export class RecentReports {
  readonly #agents = new Map<string, AgentReports>();

  constructor(private readonly clock: Clock) {}

  /** Calls of one agent take turns, so that no second one passes the check before the first is remembered. */
  inTurn<Result>(agentId: string, job: () => Promise<Result>): Promise<Result> {
    return this.#of(agentId).queue.run(job);
  }

  /** The id of the earlier report of the same problem, or whether there is room for one more. */
  check(agentId: string, text: string): { twin?: string; full: boolean } {
    const own = this.#of(agentId);
    own.reports = own.reports.filter(({ at }) => Math.abs(this.clock.now() - at) < dayMs);
    const twin = own.reports.find(({ key }) => key === problemKey(text))?.id;
    return { twin, full: own.reports.length >= maxReports };
  }

  remember(agentId: string, text: string, id: string): void {
    this.#of(agentId).reports.push({ at: this.clock.now(), key: problemKey(text), id });
  }

  #of(agentId: string): AgentReports {
    const own = this.#agents.get(agentId) ?? { reports: [], queue: new SerialQueue() };
    this.#agents.set(agentId, own);
    return own;
  }
}

function problemKey(text: string): string {
  return oneLine(text.toLowerCase());
}
