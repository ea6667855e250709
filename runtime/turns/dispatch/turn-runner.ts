import { availableParallelism } from 'node:os';
import { guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { agentActivityOf } from '../agent-activity.ts';
import { reportToSplits } from '../end/finish-turn.ts';
import { inTurnOf } from '../input/in-turn-of.ts';
import { RouteChooser } from '../route/route-chooser.ts';
import { type ExecutorOptions, executeTurn } from '../run/execute-turn.ts';
import { SleepWatch } from '../run/sleep-watch.ts';
import type { Turn } from '../run/turn.ts';

/** Runs turns on this PC, within the processes that they may use. */
export class TurnRunner {
  /** The turns that run, each with its end. */
  readonly live = new Map<Turn, Promise<void>>();
  readonly routes: RouteChooser;
  readonly sleep = new SleepWatch(() => {
    // A turn may outlast its company.
    if (this.services.db.isOpen) this.services.sync.moves.woke();
  });
  /** How many turns may run a coding agent's process at the same time. */
  readonly capacity: number;
  /** How often ids have moved: a turn that was being prepared then may be another agent's now. */
  idsMoved = 0;
  readonly #endListeners: ((turn: Turn) => void)[] = [];

  constructor(
    private readonly services: Services,
    private readonly options: Pick<ExecutorOptions, 'ramGate'>,
  ) {
    this.routes = new RouteChooser(services);
    this.capacity = Number(services.outside.env.OSTREL_HEAVY_SLOTS) || Math.max(2, availableParallelism());
  }

  /** Calls when a turn has ended and its lane is free. */
  onEnd(listener: (turn: Turn) => void): void {
    this.#endListeners.push(listener);
  }

  find(test: (turn: Turn) => boolean): Turn | undefined {
    return [...this.live.keys()].find(test);
  }

  /**
   * How many turns hold all the slots that this one may take; 0 when one is free. The last is kept for people's lines. A turn
   * that waits for its parts leaves its slot to them: else both would wait for ever.
   */
  crowdFor(engineId: string, { splitId, forPerson }: { splitId?: string; forPerson?: boolean }): number {
    const { engines, splits } = this.services;
    const isHeavy = (id: string) => engines.get(id).caps.ownTools !== undefined;
    if (!isHeavy(engineId)) return 0;
    const isAwaited = splitId !== undefined && splits.waitingForSplit(splitId);
    const holdsSlot = ({ route, runId }: Turn) => isHeavy(route.engine) && !(isAwaited && splits.isWaiting(runId));
    const held = [...this.live.keys()].filter(holdsSlot).length;
    const slots = forPerson || isAwaited ? this.capacity : Math.max(1, this.capacity - 1);
    return held >= slots ? held : 0;
  }

  /** The lane is taken before the turn makes its first step. */
  launch(turn: Turn): void {
    this.live.set(
      turn,
      Promise.resolve().then(() => this.#run(turn)),
    );
  }

  async #run(turn: Turn): Promise<void> {
    const { services, options, routes } = this;
    const { runId } = turn;
    const endWatch = this.sleep.begin();
    const execute = () => executeTurn(services, turn, { ramGate: options.ramGate, routes, sleep: this.sleep });
    await inTurnOf(services, runId, async () => {
      const result = await guardedAsync(services.log, 'turn failed', execute, { runId });
      reportToSplits(services, turn, result);
    });
    endWatch();
    this.live.delete(turn);
    agentActivityOf(services.bus).drop(runId);
    services.turns.left.show(runId);
    // Not in this tick: a row of instant turns must not starve the event loop.
    setImmediate(() => {
      for (const listener of this.#endListeners) listener(turn);
    });
  }
}
