import type { Services } from '../../services.ts';

/**
 * The phones and browsers that this PC has there now: their app is linked with it, or a page of it is open. Only this writes the
 * status of their rows, which all go by.
 */
export class PresentClients {
  /** By device, what holds it here: its link, the sockets of its pages. */
  readonly #held = new Map<string, Set<object>>();

  constructor(
    private readonly services: Pick<Services, 'pcs' | 'clock'>,
    private readonly changed: (deviceId: string) => void,
  ) {}

  /** When the runtime starts: none has come yet, and nobody saw when those went that the last one had. */
  begin(): void {
    const { store } = this.services.pcs;
    const left = store.list({ kinds: ['phone', 'browser'], whose: 'everybody' });
    for (const { id, status } of left) if (status === 'online') this.#left(id);
  }

  ids(): string[] {
    return [...this.#held.keys()];
  }

  came(deviceId: string, by: object): void {
    const held = this.#held.get(deviceId) ?? new Set();
    this.#held.set(deviceId, held.add(by));
    const { pcs, clock } = this.services;
    if (held.size === 1 && pcs.store.seen(deviceId, 'online', clock.now())) this.changed(deviceId);
  }

  /** `at`: when it last answered. */
  went(deviceId: string, by: object, at: number): void {
    const held = this.#held.get(deviceId);
    if (!held?.delete(by) || held.size > 0) return;
    this.#held.delete(deviceId);
    this.#left(deviceId, at);
  }

  #left(deviceId: string, at?: number): void {
    if (this.services.pcs.store.left(deviceId, at)) this.changed(deviceId);
  }
}
