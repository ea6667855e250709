import type { Agent } from '../../../common/records/agent.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import type { Timers } from '../../../common/time/timers.ts';
import type { Services } from '../../services.ts';
import { homePcs } from './home-pcs.ts';

/** A first link-up may take long; where the agents work is among the first that it tells. */
export const linkUpMs = 15 * secondMs;
/** So long after a start or a sleep the others may take to be there. */
const returnMs = 10 * secondMs;
/** A turn that slept or was cut off waits longer for those that were linked before: one of them may have done its work. */
const sleptMs = minuteMs;

/**
 * While the link to a PC comes up, no agent that is at home there begins a turn: it may have moved, and have done there
 * what it is about to do here.
 */
export class LinkHolds {
  readonly #online = new Set<string>();
  /** By PC, each with the timer that ends the wait. */
  readonly #linking = new Map<string, unknown>();
  readonly #awaited = new Map<string, unknown>();
  /** The PCs that were linked as this one fell asleep or its runtime ended, and have not said since what they did meanwhile. */
  readonly #missed = new Map<string, unknown>();
  /** The PCs that have only just gone out of reach, each with the timer of its next second. */
  readonly #justWent = new Map<string, unknown>();
  /** The agents that were at work then. */
  #slept = new Set<string>();
  #returnedAt = Number.NEGATIVE_INFINITY;
  /** Called at the end of each wait. */
  #listening: (() => void)[] = [];

  constructor(
    private readonly services: Pick<Services, 'clock' | 'pcs' | 'agents' | 'sync' | 'dispatcher'>,
    private readonly timers: Timers,
    /** That PC has not said in time what it did meanwhile. */
    private readonly unheard: (pcId: string) => void,
  ) {}

  holds(agent: Agent | undefined): boolean {
    if (!agent || this.#linking.size + this.#awaited.size + this.#missed.size === 0) return false;
    const waits = this.#slept.has(agent.id)
      ? [this.#linking, this.#awaited, this.#missed]
      : [this.#linking, this.#awaited];
    return homePcs(this.services, agent).some(({ id }) => waits.some((wait) => wait.has(id)));
  }

  /** This PC has started, or slept: the others may have taken over its agents. `working`: those that slept within a turn. */
  returned(working: readonly string[] = []): void {
    const now = this.services.clock.now();
    // The window and the turns that run each tell of the same sleep.
    if (Math.abs(now - this.#returnedAt) < returnMs) return;
    this.#returnedAt = now;
    this.#slept = new Set(working);
    for (const { id, status } of this.services.pcs.own()) {
      this.#wait(this.#awaited, id, returnMs);
      // The last runtime has left it so. The network goes before the PC sleeps, or is found dead before it is known to have slept.
      const wasLinked = status === 'online' || this.#justWent.has(id);
      if (wasLinked) this.#wait(this.#missed, id, sleptMs, () => this.unheard(id));
    }
  }

  /** The agent goes on with what was cut off. */
  takesUp(agentId: string): void {
    this.#slept.add(agentId);
  }

  /** Resolves once nothing holds the agent any more. */
  async free(agentId: string): Promise<void> {
    while (this.holds(this.services.agents.get(agentId)))
      await new Promise<void>((resolve) => this.#listening.push(resolve));
  }

  came(pcId: string): void {
    if (this.#online.has(pcId)) return;
    this.#online.add(pcId);
    if (this.services.pcs.isOwnPc(pcId)) this.#wait(this.#linking, pcId, linkUpMs);
  }

  went(pcId: string): void {
    if (!this.#online.delete(pcId)) return;
    this.#countDown(pcId, returnMs);
    this.#end(this.#linking, pcId);
  }

  /** Counts the time awake. For some systems a sleep is time as well, but it falls into one second of these. */
  #countDown(pcId: string, ms: number): void {
    this.timers.clear(this.#justWent.get(pcId));
    if (ms <= 0) this.#justWent.delete(pcId);
    else
      this.#justWent.set(
        pcId,
        this.timers.set(() => this.#countDown(pcId, ms - secondMs), secondMs),
      );
  }

  /** This PC has all that the other had. */
  heard(pcId: string): void {
    this.#end(this.#linking, pcId);
    this.#end(this.#awaited, pcId);
    this.#end(this.#missed, pcId);
  }

  stop(): void {
    for (const waits of [this.#linking, this.#awaited, this.#missed, this.#justWent])
      for (const timer of waits.values()) this.timers.clear(timer);
  }

  #wait(waits: Map<string, unknown>, pcId: string, ms: number, inVain = () => {}): void {
    this.timers.clear(waits.get(pcId));
    const giveUp = () => {
      inVain();
      this.#end(waits, pcId);
    };
    waits.set(pcId, this.timers.set(giveUp, ms));
  }

  #end(waits: Map<string, unknown>, pcId: string): void {
    this.timers.clear(waits.get(pcId));
    if (!waits.delete(pcId)) return;
    for (const look of this.#listening.splice(0)) look();
    this.services.dispatcher.takeUpAll();
  }
}
