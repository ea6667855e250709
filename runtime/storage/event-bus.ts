import type { EventName, RuntimeEvents } from '../../common/events.ts';
import { nextRound } from '../../machine/next-round.ts';
import { tellListeners } from './arrived.ts';

type AnyListener = (event: EventName, data: unknown) => void;

/** Synchronous: listeners run inside `emit`. Emit after the commit, never inside a transaction. */
export class EventBus {
  readonly #listeners = new Map<EventName, Set<(data: never) => void>>();
  readonly #anyListeners = new Set<AnyListener>();

  /** Whether a page or another client follows that topic. Whoever carries events there says so. */
  isFollowed: (topic: string) => boolean = () => true;

  constructor(private readonly onError: (error: unknown, event: EventName) => void = () => {}) {}

  on<Name extends EventName>(event: Name, listener: (data: RuntimeEvents[Name]) => void): () => void {
    const listeners = this.#listeners.get(event) ?? new Set();
    this.#listeners.set(event, listeners.add(listener));
    return () => void listeners.delete(listener);
  }

  /**
   * For a look at everything, such as all devices: soon, and once for all of these events that come meanwhile. Else a list
   * that changes as a whole costs its length squared.
   */
  onMany<Name extends EventName>(
    event: Name,
    look: () => void,
    isMeant: (data: RuntimeEvents[Name]) => boolean = () => true,
  ): () => void {
    let [isDue, isOver] = [false, false];
    const stop = this.on(event, async (data) => {
      if (isDue || !isMeant(data)) return;
      isDue = true;
      await nextRound();
      isDue = false;
      if (!isOver) this.#tell(event, look);
    });
    return () => {
      isOver = true;
      stop();
    };
  }

  onAny(listener: AnyListener): () => void {
    this.#anyListeners.add(listener);
    return () => void this.#anyListeners.delete(listener);
  }

  emit<Name extends EventName>(event: Name, data: RuntimeEvents[Name]): void {
    tellListeners(data, () => {
      for (const listener of this.#listeners.get(event) ?? []) this.#tell(event, () => listener(data as never));
      for (const listener of this.#anyListeners) this.#tell(event, () => listener(event, data));
    });
  }

  #tell(event: EventName, call: () => void): void {
    try {
      call();
    } catch (error) {
      this.onError(error, event);
    }
  }
}
