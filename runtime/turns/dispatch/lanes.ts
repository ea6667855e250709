import { availableParallelism } from 'node:os';
import type { Agent } from '../../../common/records/agent.ts';
import { awaitingNumbering } from '../../numbers/awaiting-numbering.ts';
import type { Services } from '../../services.ts';
import { guardedAsync } from '../../storage/log/log.ts';
import { agentActivityOf } from '../agent-activity.ts';
import { RouteChooser } from '../route/route-chooser.ts';
import { routePlan } from '../route/route-plan.ts';
import type { ExecutorOptions } from '../run/execute-turn.ts';
import { executeTurn } from '../run/execute-turn.ts';
import { Turn } from '../run/turn.ts';
import type { TurnWork } from './claim-work.ts';
import { claimWork, nextWork, subjectOf } from './claim-work.ts';
import { isSwitchedOn } from './is-switched-on.ts';
import { WorkHolds } from './work-holds.ts';

/** Starts a turn for each agent that has work due and may run, one at a time for each. */
export class Lanes {
  /** Each live turn with its end. */
  readonly turns = new Map<Turn, Promise<void>>();
  /** By agent: the chat that its next turn is for. */
  readonly nextChat = new Map<string, string>();
  readonly held: WorkHolds;
  /** The agents whose route is being chosen, and whether something changed for them meanwhile. */
  readonly #routing = new Map<string, boolean>();
  readonly #waitingForSlot = new Set<string>();
  readonly #routes: RouteChooser;

  constructor(
    private readonly services: Services,
    private readonly options: Pick<ExecutorOptions, 'memoryGate'> & {
      mayStart(agentId: string): boolean;
      onFree(turn: Turn): void;
    },
  ) {
    this.held = new WorkHolds(services, (agentId) => this.pump([agentId]));
    this.#routes = new RouteChooser(services);
  }

  /** How many turns may run a coding agent's process at the same time. */
  get capacity(): number {
    return Math.max(2, availableParallelism());
  }

  find(test: (turn: Turn) => boolean): Turn | undefined {
    return [...this.turns.keys()].find(test);
  }

  mainTurn(agentId: string): Turn | undefined {
    return this.find(({ work }) => work.agent.id === agentId && !work.split);
  }

  freeAgent(agentId: string): Agent | undefined {
    if (!this.options.mayStart(agentId) || this.mainTurn(agentId)) return undefined;
    const agent = this.services.org.get(agentId);
    return isSwitchedOn(this.services, agent) && !awaitingNumbering(this.services.db) ? agent : undefined;
  }

  pump(agentIds: Iterable<string>): void {
    for (const agentId of agentIds) {
      const busy = this.#routing.has(agentId);
      this.#routing.set(agentId, busy);
      if (!busy) void this.#look(agentId);
    }
  }

  async #look(agentId: string): Promise<void> {
    await guardedAsync(this.services.log, 'turn not started', () => this.#startTurn(agentId), { agentId });
    const changed = this.#routing.get(agentId);
    this.#routing.delete(agentId);
    if (changed) this.pump([agentId]);
  }

  /** The route comes before the claim: work that no model can run stays in the queue, and leaves no run behind. */
  async #startTurn(agentId: string): Promise<void> {
    const { services } = this;
    this.#waitingForSlot.delete(agentId);
    const planned = this.#nextWork(agentId);
    if (!planned) return this.held.lift(agentId);
    const plan = routePlan(services, planned);
    const route = await this.#routes.choose(plan.request);

    const work = this.#nextWork(agentId);
    if (!work) return this.held.lift(agentId);
    if ('why' in route) return this.held.hold(agentId, route);
    this.held.lift(agentId);
    if (subjectOf(work) !== subjectOf(planned)) return this.pump([agentId]);
    if (this.#lacksSlot(route.engine)) return void this.#waitingForSlot.add(agentId);

    const turn = services.db.tx(() => new Turn(services, claimWork(services, work), plan, route));
    this.nextChat.delete(agentId);
    // The lane is taken before the turn makes its first step.
    this.turns.set(
      turn,
      Promise.resolve().then(() => this.#run(turn)),
    );
  }

  #nextWork(agentId: string): TurnWork | undefined {
    const agent = this.freeAgent(agentId);
    return agent && nextWork(this.services, agent, this.nextChat.get(agentId));
  }

  #lacksSlot(engineId: string): boolean {
    const isHeavy = (id: string) => this.services.engines.get(id).caps.ownTools === true;
    if (!isHeavy(engineId)) return false;
    return [...this.turns.keys()].filter(({ route }) => isHeavy(route.engine)).length >= this.capacity;
  }

  async #run(turn: Turn): Promise<void> {
    const { services, options } = this;
    const { runId, work } = turn;
    const execute = () => executeTurn(services, turn, { memoryGate: options.memoryGate, routes: this.#routes });
    await guardedAsync(services.log, 'turn failed', execute, { runId });
    this.turns.delete(turn);
    agentActivityOf(services.bus).drop(runId);
    // Not in this tick: a row of instant turns must not starve the event loop. Released wakes announce nobody.
    setImmediate(() => {
      this.pump([...this.#waitingForSlot, work.agent.id]);
      options.onFree(turn);
    });
  }
}
