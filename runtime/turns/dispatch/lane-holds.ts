import { unrefTimers } from '../../../common/time/timers.ts';

/** The keys by which others keep an agent from starting turns. Each runs out by itself. */
export class LaneHolds {
  readonly #timers = new Map<string, Map<string, unknown>>();

  constructor(private readonly onFree: (agentId: string) => void) {}

  has(agentId: string): boolean {
    return this.#timers.has(agentId);
  }

  hold(agentId: string, key: string, ms: number): void {
    const timers = this.#timers.get(agentId) ?? new Map<string, unknown>();
    unrefTimers.clear(timers.get(key));
    timers.set(
      key,
      unrefTimers.set(() => this.release(agentId, key), ms),
    );
    this.#timers.set(agentId, timers);
  }

  release(agentId: string, key: string): boolean {
    const timers = this.#timers.get(agentId);
    unrefTimers.clear(timers?.get(key));
    if (!timers?.delete(key)) return false;
    if (timers.size === 0) {
      this.#timers.delete(agentId);
      this.onFree(agentId);
    }
    return true;
  }
}
