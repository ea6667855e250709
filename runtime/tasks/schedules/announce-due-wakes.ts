import { errorText } from '../../../common/errors.ts';
import type { Log } from '../../../machine/log/log.ts';

export type DueListener = (agentIds: string[]) => void;

/** Tells which agents have wakes due. All announcements of one turn of the event loop become one call. */
export class DueWakes {
  readonly #listeners = new Set<DueListener>();
  readonly #waiting = new Set<string>();

  constructor(private readonly log: Log) {}

  listen(listener: DueListener): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  announce(agentIds: readonly string[]): void {
    if (this.#waiting.size === 0 && agentIds.length > 0) queueMicrotask(() => this.#tell());
    for (const agentId of agentIds) this.#waiting.add(agentId);
  }

  #tell(): void {
    const agentIds = [...this.#waiting];
    this.#waiting.clear();
    for (const listener of this.#listeners) {
      try {
        listener(agentIds);
      } catch (error) {
        this.log.error('onDueWakes listener failed', { error: errorText(error) });
      }
    }
  }
}
