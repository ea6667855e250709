import { asObject, type JsonObject } from '../../../common/json.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { type ToldLines, toldLines } from './left-lines.ts';
import { keepRepairNotes } from './move-lines.ts';

/** So long a turn may take to come to the end of its step, and its PC to send all out. */
const handOverMs = 60 * secondMs;

/** Asks other PCs to end their work for an agent that works here. Until they have, no turn of it begins. */
export class AgentArrivals {
  /** By agent: what others are being asked at the moment. */
  readonly #asking = new Map<string, Promise<unknown>[]>();
  /** By agent and PC: the lines that it has read or left there, as that PC says. */
  readonly #told = new Map<string, Map<string, JsonObject>>();

  constructor(
    private readonly services: Services,
    private readonly onArrived: (agentId: string, told: ToldLines) => void,
  ) {}

  has(agentId: string): boolean {
    return this.#asking.has(agentId);
  }

  /** Of one agent, or of all. */
  async answered(agentId?: string): Promise<void> {
    await Promise.all(agentId === undefined ? [...this.#asking.values()].flat() : (this.#asking.get(agentId) ?? []));
  }

  /** Whoever cannot be reached is asked at the next link-up. */
  async ask(agentId: string, pcIds: readonly string[], timeoutMs = handOverMs): Promise<void> {
    const { devices } = this.services;
    const reachable = pcIds.filter((id) => devices.isOnline(id));
    const answers = Promise.all(reachable.map((id) => this.#askOne(agentId, id, timeoutMs)));
    this.#asking.set(agentId, [...(this.#asking.get(agentId) ?? []), answers]);
    await answers;
    const others = this.#asking.get(agentId)?.filter((one) => one !== answers) ?? [];
    if (others.length > 0) this.#asking.set(agentId, others);
    else this.#asking.delete(agentId);
    // The runtime may have ended meanwhile; the next start asks anew.
    if (others.length === 0 && this.services.db.isOpen) this.onArrived(agentId, this.#takeTold(agentId));
  }

  #takeTold(agentId: string): ToldLines {
    const told = this.#told.get(agentId) ?? new Map();
    this.#told.delete(agentId);
    return toldLines(this.services, agentId, told);
  }

  async #askOne(agentId: string, pcId: string, timeoutMs: number): Promise<void> {
    const { devices, log, pcs } = this.services;
    const ask = async () => {
      const answer = asObject(await devices.call(pcId, 'agents.handover', { agentId }, { timeoutMs }));
      keepRepairNotes(this.services, agentId, answer.notes, pcId);
      // No member's PC says what the company's agent has read.
      if (pcs.isOwnPc(pcId) || pcs.ofCompany().some(({ id }) => id === pcId))
        this.#told.set(agentId, (this.#told.get(agentId) ?? new Map()).set(pcId, answer));
    };
    // It may well have gone meanwhile.
    const quiet = { ...log, warn: log.info.bind(log) };
    await guardedAsync(quiet, 'hand-over not answered, going on with the record here', ask, { agentId, peer: pcId });
  }
}
