import { isDeepStrictEqual } from 'node:util';
import type { Agent } from '../../../common/records/agent.ts';
import { nextRound } from '../../../machine/next-round.ts';
import { awaitingNumbering } from '../../numbers/awaiting-numbering.ts';
import type { Services } from '../../services.ts';
import type { NoRoute } from '../route/no-route.ts';
import { partRoute } from '../route/part-route.ts';
import { Turn } from '../run/turn.ts';
import type { PartWork } from './claim-work.ts';
import { isSwitchedOn } from './is-switched-on.ts';
import type { TurnRunner } from './turn-runner.ts';

/** `busy`: no process is free for it. `refused`: it may not run. Else why no model can run it now. */
export type PartStart = 'started' | 'busy' | 'refused' | NoRoute;

/** Runs parts of split work as turns of their agent, beside its own turn. */
export class PartLanes {
  constructor(
    private readonly services: Services,
    private readonly runner: TurnRunner,
    private readonly mayStart: (agentId: string) => boolean,
  ) {}

  mayStartFor(agentId: string): boolean {
    return this.#agent(agentId) !== undefined;
  }

  async start(agentId: string, splitId: string): Promise<PartStart> {
    const { services, runner } = this;
    await nextRound();
    const planned = this.#work(agentId, splitId);
    if (!planned) return 'refused';
    const request = partRoute(services, planned.agent, planned.split, planned.text);
    const { idsMoved } = runner;
    const route = await runner.routes.choose(request);
    if (idsMoved !== runner.idsMoved) return 'refused';

    // It may have been stopped or changed meanwhile.
    const work = this.#work(agentId, splitId);
    if (!work) return 'refused';
    if (!isDeepStrictEqual(work.split, planned.split)) return this.start(agentId, splitId);
    if ('why' in route) return route;
    if (runner.crowdFor(route.engine, { splitId }) > 0) return 'busy';
    const plan = { request, choice: { temperature: work.split.temperature } };
    const turn = services.db.tx(() => {
      services.splits.onSplitRunStart(splitId);
      return new Turn(services, work, plan, route);
    });
    runner.launch(turn);
    return 'started';
  }

  #work(agentId: string, splitId: string) {
    const { splits } = this.services;
    const agent = this.#agent(agentId);
    const split = splits.turnFor(splitId);
    const hasLane = this.runner.find(({ work }) => work.split?.splitId === splitId);
    if (!agent || !split || hasLane) return undefined;
    const notes = splits.inputFor(splitId);
    const own = { ...agent, mode: split.modeKey ?? agent.mode };
    const work = { agent: own, reason: 'split', wakes: [], origin: split.origin, split, notes } satisfies PartWork;
    return { ...work, text: notes.map(({ text }) => text).join('\n') };
  }

  #agent(agentId: string): Agent | undefined {
    const agent = this.mayStart(agentId) ? this.services.agents.get(agentId) : undefined;
    return isSwitchedOn(this.services, agent) && !awaitingNumbering(this.services.db) ? agent : undefined;
  }
}
