import { signal } from '@preact/signals';
import { errorText } from '../../../../../common/errors.ts';
import { type Run, type RunItem, stageOfRun } from '../../../../../common/records/run.ts';
import { together } from '../../../controls/listen.ts';
import { HeldEvents } from '../../../data/held-events.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { isPassingFailure } from '../../../foundation/link/rpc-error.ts';
import { RunSteps } from '../../../runs/run-steps.ts';
import { watchAgentRuns } from '../../../runs/watch-agent-runs.ts';

export interface LoggedTurn {
  run: Run;
  steps: RunSteps;
}

interface LogState {
  /** The oldest first; absent until the first answer. */
  turns?: readonly LoggedTurn[];
  /** There are older turns, which started before this time. */
  before?: number;
  error?: string;
}

/** The turns of one agent. A step changes only its turn's `steps`, never the state. */
export class AgentLog {
  readonly state = signal<LogState>({});
  readonly #events = new HeldEvents();

  constructor(private readonly agentId: string) {}

  /** Gives the function that stops it. */
  start(): () => void {
    const stop = together(
      watchAgentRuns(this.agentId),
      rpc.on('run.upserted', (run) => this.#events.apply(() => this.#putRun(run))),
      rpc.on('run.item', (item) => this.#events.apply(() => this.#turnOf(item.runId)?.steps.put(item))),
      rpc.onOpen(() => this.read()),
    );
    void this.read();
    return stop;
  }

  read(): Promise<void> {
    return this.#events.during(async () => {
      try {
        const page = await rpc.call('agents.log', { id: this.agentId });
        this.#take(turnsOf(page), page.before);
      } catch (error) {
        // What is on screen stays until the next link brings more.
        if (!this.state.peek().turns || !isPassingFailure(error)) this.state.value = { error: errorText(error) };
      }
    });
  }

  /** The newest turns. Older ones that are on screen stay before them: the person may be reading there. */
  #take(newest: LoggedTurn[], before?: number): void {
    const { turns = [], before: known } = this.state.peek();
    const place = turns.findIndex(({ run }) => run.id === newest[0]?.run.id);
    const older = turns.slice(0, Math.max(0, place));
    const stay = older.length > 0 && !older.some(({ run }) => isLiveRun(run));
    this.state.value = stay ? { turns: [...older, ...newest], before: known } : { turns: newest, before };
  }

  async showEarlier(): Promise<void> {
    const asked = this.state.peek().before;
    const page = await rpc.call('agents.log', { id: this.agentId, before: asked });
    const { turns = [], before } = this.state.peek();
    // After a new read meanwhile, this page would leave a gap.
    if (before !== asked) return;
    const earlier = turnsOf(page).filter(({ run }) => !this.#turnOf(run.id));
    this.state.value = { turns: [...earlier, ...turns], before: page.before };
  }

  #putRun(run: Run): void {
    const { turns, before } = this.state.peek();
    if (!turns || run.agentId !== this.agentId || run.splitId) return;
    const known = this.#turnOf(run.id);
    if (!known && turns[0] && startOf(run) < startOf(turns[0].run)) return;
    const next = known
      ? turns.with(turns.indexOf(known), { ...known, run })
      : [...turns, { run, steps: new RunSteps() }].sort((a, b) => startOf(a.run) - startOf(b.run));
    this.state.value = { turns: next, before };
  }

  #turnOf(runId: string): LoggedTurn | undefined {
    return this.state.peek().turns?.findLast(({ run }) => run.id === runId);
  }
}

export function isLiveRun(run: Run): boolean {
  return stageOfRun(run) === 'goes on';
}

function turnsOf({ runs, items }: { runs: Run[]; items: RunItem[] }): LoggedTurn[] {
  return runs.map((run) => {
    const steps = new RunSteps();
    steps.putAll(items.filter(({ runId }) => runId === run.id));
    return { run, steps };
  });
}

function startOf({ startedAt = 0 }: Run): number {
  return startedAt;
}
