import type { Device } from '../../../common/records/device.ts';
import { cleanName } from '../../../common/text/clean-name.ts';
import type { Services } from '../../services.ts';
import { whyEnded } from '../../turns/journal/why-ended.ts';
import type { Turn } from '../../turns/run/turn.ts';
import { homePcs, isWorkStopped } from './home-pcs.ts';

/** By agent: the PCs that may have done what waits for them here. */
const namespace = 'move.slept';

interface SleptTurn {
  runId: string;
  agentId: string;
}

/**
 * What agents were at as this PC fell asleep or its runtime ended, and what another one may have taken over meanwhile. Begun
 * again before that one could say so, it would be done twice: it waits for that PC, or for the next line of whoever waits.
 */
export class SleptWork {
  /** The turns that slept, with their agents. */
  #runs: ReadonlyMap<string, string> = new Map();
  /** The PCs that were linked before, and have not been heard since. */
  readonly #unheard = new Set<string>();
  readonly #startedAt: number;

  constructor(private readonly services: Pick<Services, 'agents' | 'chats' | 'clock' | 'db' | 'kv' | 'pcs' | 'wakes'>) {
    this.#startedAt = services.clock.now();
  }

  /** Whoever was removed, or is somebody else's by now, won't tell. */
  letGo(): void {
    const { kv, pcs } = this.services;
    for (const id of new Set(kv.list<string[]>(namespace).flatMap(({ value = [] }) => value)))
      if (!pcs.isOwnPc(id)) this.heard(id);
  }

  woke(turns: readonly SleptTurn[]): void {
    // Whoever was out of reach before this sleep has done nothing during it.
    this.#unheard.clear();
    for (const turn of turns) this.add(turn);
  }

  add({ runId, agentId }: SleptTurn): void {
    this.#runs = new Map([...this.#runs, [runId, agentId] as const].slice(-100));
  }

  /** Whether the turn goes on with what the end of the last runtime had cut off, and nobody has written since. */
  isCutWork({ unfinishedBefore: [last], work: { conversationId, split } }: Turn): boolean {
    if (split || !last || last.deviceId || whyEnded(last) !== 'shutdown') return false;
    const lines = conversationId ? this.services.chats.messages(conversationId, { limit: 20 }) : [];
    return !lines.some(({ authorKind, createdAt }) => authorKind === 'human' && createdAt > this.#startedAt);
  }

  unheard(pcId: string): void {
    this.#unheard.add(pcId);
  }

  /** The PC that the work of this turn has to wait for. */
  awaits(runId: string): Device | undefined {
    return this.#mayHave(this.#runs.get(runId))[0];
  }

  /** The turn ends. Gives the PC that its work waits for from now on. */
  putOff({ runId, work: { agent } }: Turn): Device | undefined {
    const { kv, clock } = this.services;
    const pcs = this.#mayHave(this.#runs.get(runId));
    const ids = [kv.get<string[]>(namespace, agent.id) ?? [], pcs.map(({ id }) => id)].flat();
    if (pcs.length > 0) kv.set(namespace, agent.id, [...new Set(ids)], clock.now());
    return pcs[0];
  }

  /** That PC has told all, or never will: what it has not done goes on here. */
  heard(pcId: string): void {
    this.#unheard.delete(pcId);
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

  #mayHave(agentId = ''): Device[] {
    const agent = this.#unheard.size > 0 && this.services.agents.get(agentId);
    if (!agent) return [];
    return homePcs(this.services, agent).filter((pc) => this.#unheard.has(pc.id) && !isWorkStopped(pc));
  }
}

export function sleptText({ id, name }: Device): string {
  const there = cleanName(name) || id;
  return `This PC slept or was off in the middle of the answer. ${there} may have given it meanwhile, and can't be reached. It goes on once ${there} is back, or with your next line.`;
}
