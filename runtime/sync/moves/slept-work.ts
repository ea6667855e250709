import type { Device } from '../../../common/records/device.ts';
import { cleanName } from '../../../common/text/clean-name.ts';
import type { Services } from '../../services.ts';
import { homePcs, isWorkStopped } from './home-pcs.ts';

/** By agent: the PCs that may have done what it was at as this one fell asleep, and have not been heard since. */
const namespace = 'move.slept';

/**
 * What agents were at as this PC fell asleep, and what another one may have taken over meanwhile. Begun again before that one
 * could say so, it would be done twice: it waits for that PC, or for the next line of whoever waits.
 */
export class SleptWork {
  /** The turns that slept, with their agents. */
  #runs: ReadonlyMap<string, string> = new Map();

  constructor(private readonly services: Pick<Services, 'agents' | 'clock' | 'db' | 'kv' | 'pcs' | 'wakes'>) {}

  woke(turns: readonly { runId: string; agentId: string }[]): void {
    this.#runs = new Map([...this.#runs, ...turns.map(({ runId, agentId }) => [runId, agentId] as const)].slice(-100));
  }

  /** That PC was linked as this one fell asleep, and cannot be reached since. */
  unheard(pcId: string): void {
    const { agents, kv, clock } = this.services;
    for (const agentId of new Set(this.#runs.values())) {
      const agent = agents.get(agentId);
      const mayHaveIt = agent && homePcs(this.services, agent).some((pc) => pc.id === pcId && !isWorkStopped(pc));
      if (mayHaveIt) kv.set(namespace, agentId, [...new Set([...this.#pcs(agentId), pcId])], clock.now());
    }
  }

  /** The PC that the work of this turn has to wait for. */
  awaits(runId: string): Device | undefined {
    const [id = ''] = this.#pcs(this.#runs.get(runId) ?? '');
    return this.services.pcs.store.get(id);
  }

  /** That PC has told all, or never will: what it has not done goes on here. */
  heard(pcId: string): void {
    const { db, kv, clock, wakes } = this.services;
    for (const { key: agentId, value = [] } of kv.list<string[]>(namespace)) {
      if (!value.includes(pcId)) continue;
      const others = value.filter((id) => id !== pcId);
      db.tx(() => {
        if (others.length > 0) kv.set(namespace, agentId, others, clock.now());
        else {
          kv.delete(namespace, agentId);
          wakes.goOn(agentId);
        }
      });
    }
  }

  #pcs(agentId: string): string[] {
    return this.services.kv.get<string[]>(namespace, agentId) ?? [];
  }
}

export function sleptText({ id, name }: Device): string {
  const there = cleanName(name) || id;
  return `This PC fell asleep in the middle of the answer. ${there} may have given it meanwhile, and can't be reached. It goes on once ${there} is back, or with your next line.`;
}
