import type { Agent } from '../../../common/records/agent.ts';
import { secondMs } from '../../../common/time/durations.ts';
import type { Timers } from '../../../common/time/timers.ts';
import type { Services } from '../../services.ts';
import { homePcs } from './home-pcs.ts';

/** A first link-up may take long; where the agents work is among the first that it tells. */
export const linkUpMs = 15 * secondMs;
/** So long after a start or a sleep the others may take to be there. */
const returnMs = 10 * secondMs;

/**
 * While the link to a PC comes up, no agent that is at home there begins a turn: it may have moved, and have done there
 * what it is about to do here.
 */
export class LinkHolds {
  readonly #online = new Set<string>();
  /** By PC, each with the timer that ends the wait. */
  readonly #linking = new Map<string, unknown>();
  readonly #awaited = new Map<string, unknown>();
  #returnedAt = Number.NEGATIVE_INFINITY;
  /** Called at the end of each wait. */
  #listening: (() => void)[] = [];

  constructor(
    private readonly services: Pick<Services, 'clock' | 'pcs' | 'agents' | 'sync' | 'dispatcher'>,
    private readonly timers: Timers,
  ) {}

  holds(agent: Agent | undefined): boolean {
    if (!agent || this.#linking.size + this.#awaited.size === 0) return false;
    return homePcs(this.services, agent).some(({ id }) => this.#linking.has(id) || this.#awaited.has(id));
  }

  /** This PC has started, or slept: the others may have taken over its agents. */
  returned(): void {
    const now = this.services.clock.now();
    // The window and the turns that run each tell of the same sleep.
    if (Math.abs(now - this.#returnedAt) < returnMs) return;
    this.#returnedAt = now;
    for (const { id } of this.services.pcs.own()) this.#wait(this.#awaited, id, returnMs);
  }

  /** Resolves once nothing holds the agent any more. */
  async free(agentId: string): Promise<void> {
    while (this.holds(this.services.agents.get(agentId)))
      await new Promise<void>((resolve) => this.#listening.push(resolve));
  }

  came(pcId: string): void {
    if (this.#online.has(pcId)) return;
    this.#online.add(pcId);
    if (this.services.pcs.isOwn(pcId)) this.#wait(this.#linking, pcId, linkUpMs);
  }

  went(pcId: string): void {
    if (this.#online.delete(pcId)) this.#end(this.#linking, pcId);
  }

  /** This PC has all that the other had. */
  heard(pcId: string): void {
    this.#end(this.#linking, pcId);
    this.#end(this.#awaited, pcId);
  }

  stop(): void {
    for (const timer of [...this.#linking.values(), ...this.#awaited.values()]) this.timers.clear(timer);
  }

  #wait(waits: Map<string, unknown>, pcId: string, ms: number): void {
    this.timers.clear(waits.get(pcId));
    waits.set(
      pcId,
      this.timers.set(() => this.#end(waits, pcId), ms),
    );
  }

  #end(waits: Map<string, unknown>, pcId: string): void {
    this.timers.clear(waits.get(pcId));
    if (!waits.delete(pcId)) return;
    for (const look of this.#listening.splice(0)) look();
    this.services.dispatcher.takeUpAll();
  }
}
