import { asObject } from '../../../common/json.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { keepNotes } from './move-lines.ts';

/** By agent that has come here: the PCs that have not said yet that they are done with it. */
const owedNamespace = 'move.owed';
/** So long a turn may take to come to the end of its step, and its PC to send all out. */
const handOverMs = 60 * secondMs;
const checkMs = 10 * secondMs;

/** Asks the other PCs to end their work for an agent that works here now. The agent begins once they have. */
export class AgentArrivals {
  /** By agent: how many are asked at the moment. */
  readonly #asked = new Map<string, number>();

  constructor(
    private readonly services: Services,
    private readonly onArrived: (agentId: string) => void,
  ) {}

  has(agentId: string): boolean {
    return this.#asked.has(agentId);
  }

  /** Those that cannot be reached are asked when they return. */
  async ask(agentId: string, pcIds: readonly string[], { isMove = true } = {}): Promise<void> {
    const { devices } = this.services;
    this.#saveOwed(agentId, [...new Set([...this.#owed(agentId), ...pcIds])]);
    this.#asked.set(agentId, (this.#asked.get(agentId) ?? 0) + 1);
    await Promise.all(
      pcIds.filter((id) => devices.isOnline(id)).map((id) => this.#askOne(agentId, id, isMove ? handOverMs : checkMs)),
    );
    const left = (this.#asked.get(agentId) ?? 1) - 1;
    if (left > 0) this.#asked.set(agentId, left);
    else this.#asked.delete(agentId);
    if (left === 0) this.onArrived(agentId);
  }

  /** That PC is back: it may have gone on with agents that have come here since. */
  async askAgain(pcId: string): Promise<void> {
    const { kv, org, pcs } = this.services;
    const owed = kv.list<string[]>(owedNamespace).filter(({ value }) => value?.includes(pcId));
    const here = owed.filter(({ key }) => org.get(key) && !pcs.agentElsewhere(key));
    await Promise.all(here.map(({ key }) => this.ask(key, [pcId])));
  }

  async #askOne(agentId: string, pcId: string, timeoutMs: number): Promise<void> {
    const { devices, log, db } = this.services;
    const ask = async () => {
      const answer = await devices.call(pcId, 'agents.handover', { agentId }, { timeoutMs });
      db.tx(() => {
        keepNotes(this.services, agentId, asObject(answer).notes);
        this.#saveOwed(
          agentId,
          this.#owed(agentId).filter((id) => id !== pcId),
        );
      });
    };
    const quiet = { ...log, warn: log.info };
    await guardedAsync(quiet, 'hand-over not answered, going on with the record here', ask, { agentId, peer: pcId });
  }

  #owed(agentId: string): string[] {
    return this.services.kv.get<string[]>(owedNamespace, agentId) ?? [];
  }

  #saveOwed(agentId: string, pcIds: string[]): void {
    const { kv, clock } = this.services;
    if (pcIds.length > 0) kv.set(owedNamespace, agentId, pcIds, clock.now());
    else kv.delete(owedNamespace, agentId);
  }
}
