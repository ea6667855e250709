import type { Effort } from '../../../../common/models/effort-levels.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { waitAtMost } from '../../../../common/time/wait-at-most.ts';
import type { ProcessLease } from '../../../../machine/processes/process-lease.ts';
import type { EngineRequest } from '../../contract/engine-request.ts';
import type { ClaudeOptions } from '../claude-cli.ts';
import type { Launch } from '../claude-process.ts';
import { spawnClaude } from '../claude-process.ts';
import type { QueuedLine, TurnOutcome, TurnPlan } from './live-turn.ts';
import { LiveTurn } from './live-turn.ts';

/** The normal turns that run, by their run's id. */
export class ClaudeTurnRunner {
  /** A list holds the lines that were steered before the process started. */
  readonly #runs = new Map<string, QueuedLine[] | LiveTurn>();
  readonly #leases = new Set<ProcessLease>();

  constructor(private readonly options: ClaudeOptions) {}

  async preparing<T>(runId: string, run: () => Promise<T>): Promise<T> {
    this.#runs.set(runId, []);
    try {
      return await run();
    } finally {
      this.#runs.delete(runId);
    }
  }

  attempt(launch: Launch, request: EngineRequest, plan: TurnPlan): Promise<TurnOutcome> {
    const { runId } = request;
    const queued = this.#runs.get(runId);
    const lease = spawnClaude(this.options.supervisor, `claude:${runId}`, launch);
    this.#leases.add(lease);
    void lease.exited.then(() => this.#leases.delete(lease));
    const turn = new LiveTurn(this.options, request, lease);
    this.#runs.set(runId, turn);
    return turn.run(plan, Array.isArray(queued) ? queued : []);
  }

  steer(runId: string, text: string, taken?: () => void): boolean {
    const run = this.#runs.get(runId);
    if (!Array.isArray(run)) return run?.steer(text, taken) ?? false;
    run.push({ text, taken });
    return true;
  }

  setModel(runId: string, model: string, effort: Effort, hasEfforts: boolean): boolean {
    const run = this.#runs.get(runId);
    return run instanceof LiveTurn && run.setModel(model, effort, hasEfforts);
  }

  /** A process whose turn is over gets a moment to finish its transcript. */
  async releaseAll(): Promise<void> {
    const release = async (lease: ProcessLease) => {
      if (lease.child.stdin?.writableEnded) await waitAtMost(secondMs, lease.exited);
      await lease.release();
    };
    await Promise.all([...this.#leases].map(release));
  }
}
