import { attempt } from '../../../common/attempt.ts';
import { OstrelError } from '../../../common/errors.ts';
import type { Power } from '../../platform/services.ts';

const maxHolds = 32;

/** The runtime's wishes that this PC doesn't sleep. */
export class AwakeHolds {
  readonly #holds = new Map<number, () => void>();
  #lastId = 0;

  constructor(private readonly power: Power) {}

  hold(reason: string): number {
    if (this.#holds.size >= maxHolds) throw new OstrelError('conflict', 'Too many keep-awake requests are active.');
    const release = this.power.keepAwake?.(reason);
    const id = ++this.#lastId;
    if (release) this.#holds.set(id, release);
    return id;
  }

  release(id: number): void {
    const release = this.#holds.get(id);
    this.#holds.delete(id);
    attempt(() => release?.());
  }

  releaseAll(): void {
    for (const id of [...this.#holds.keys()]) this.release(id);
  }
}
