import { backoffDelay, backoffTable } from '../../../common/backoff.ts';
import type { Clock } from '../../../common/time/clock.ts';

/**
 * The accounts that took a request lately and did not serve it, though nothing is known to be wrong with them. They are
 * asked last: their next failure would cost up to ten minutes again.
 */
export class FailedLately {
  readonly #failures = new Map<string, { count: number; until: number; quiet: boolean }>();

  constructor(private readonly clock: Pick<Clock, 'now'>) {}

  get ids(): string[] {
    return this.#ids(() => true);
  }

  /** Those that never answered. One that failed at once costs less to ask. */
  get quietIds(): string[] {
    return this.#ids(({ quiet }) => quiet);
  }

  failed(accountId: string, { quiet }: { quiet: boolean }): void {
    const count = (this.#failures.get(accountId)?.count ?? 0) + 1;
    const row = quiet ? backoffTable.quiet : backoffTable.work;
    this.#failures.set(accountId, { count, until: this.clock.now() + backoffDelay(count, row), quiet });
  }

  served(accountId: string): void {
    this.#failures.delete(accountId);
  }

  #ids(test: (failure: { quiet: boolean }) => boolean): string[] {
    const now = this.clock.now();
    return [...this.#failures].filter(([, failure]) => failure.until > now && test(failure)).map(([id]) => id);
  }
}
