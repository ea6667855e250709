import type { Agent } from '../../../common/records/agent.ts';
import { countOf } from '../../../common/text/cut-text.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { nextRound } from '../../../machine/next-round.ts';
import { awaitingNumbering } from '../../numbers/awaiting-numbering.ts';
import type { Services } from '../../services.ts';
import { isPersonWaiting } from '../answer/answer-rule.ts';
import { routePlan } from '../route/route-plan.ts';
import { Turn } from '../run/turn.ts';
import type { RunningTurns } from '../running-turns.ts';
import { restFromCircle } from './busy-circle.ts';
import type { DueWork } from './claim-work.ts';
import { claimWork, dueWakes, nextWork, subjectOf } from './claim-work.ts';
import { isSwitchedOn } from './is-switched-on.ts';
import { tryUnpaidKeys } from './try-unpaid-keys.ts';
import { WorkHolds } from './work-holds.ts';

/** Starts a turn for each agent that has work due and may run, one at a time for each. */
export class Lanes {
  readonly held: WorkHolds;
  /** The agents whose route is being chosen, and whether something changed for them meanwhile. */
  readonly #routing = new Map<string, boolean>();

  constructor(
    private readonly services: Services,
    private readonly turns: RunningTurns,
    private readonly mayStart: (agentId: string) => boolean,
  ) {
    this.held = new WorkHolds(services, (agentId) => this.pump([agentId]));
  }

  freeAgent(agentId: string): Agent | undefined {
    if (!this.mayStart(agentId) || this.turns.mainTurn(agentId)) return undefined;
    const agent = this.services.agents.get(agentId);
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
    await nextRound(isPersonWaiting(services, agentId, dueWakes(services, agentId)));
    await this.#startWork(agentId, []);
  }

  /** `aside`: the subjects that wait for a model picked for them alone. They hold up nothing else. */
  async #startWork(agentId: string, aside: readonly string[]): Promise<void> {
    const { services } = this;
    const planned = this.#nextWork(agentId, aside);
    if (!planned) return aside.length > 0 ? undefined : this.held.lift(agentId);
    if (restFromCircle(services, planned)) return this.pump([agentId]);
    const plan = routePlan(services, planned);
    const { idsMoved } = this.turns.runner;
    const choose = () => this.turns.runner.routes.choose(plan.request);
    let route = await choose();
    if ('why' in route && tryUnpaidKeys(services, planned)) route = await choose();
    if (idsMoved !== this.turns.runner.idsMoved) return;

    const work = this.#nextWork(agentId, aside);
    if (!work) return this.held.lift(agentId);
    if ('why' in route) {
      const isPicked = route.bound?.by === 'pick';
      this.held.hold(agentId, route, isPicked ? planned.wakes : dueWakes(services, agentId));
      return isPicked ? this.#startWork(agentId, [...aside, subjectOf(services, planned.wakes[0])]) : undefined;
    }
    const isSame = subjectOf(services, work.wakes[0]) === subjectOf(services, planned.wakes[0]);
    if (!isSame) return this.pump([agentId]);
    const forPerson = isPersonWaiting(services, agentId, work.wakes);
    const count = this.turns.runner.crowdFor(route.engine, { forPerson });
    if (count > 0) {
      this.held.hold(agentId, { cause: 'crowded', why: `${countOf(count, 'agent')} at work already.`, count }, []);
      return;
    }
    this.held.lift(agentId);

    const turn = services.db.tx(() => new Turn(services, claimWork(services, work), plan, route));
    this.turns.nextChat.delete(agentId);
    this.turns.runner.launch(turn);
  }

  #nextWork(agentId: string, aside: readonly string[]): DueWork | undefined {
    const agent = this.freeAgent(agentId);
    return agent && nextWork(this.services, agent, { nextChat: this.turns.nextChat.get(agentId), aside });
  }
}
