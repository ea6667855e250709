import { attempt } from '../../../common/attempt.ts';
import { backoffDelay, backoffTable } from '../../../common/backoff.ts';
import { systemId } from '../../../common/ids.ts';
import type { Account } from '../../../common/records/account.ts';
import type { Route } from '../../../common/records/route.ts';
import type { Clock } from '../../../common/time/clock.ts';
import type { Services } from '../../services.ts';
import { HelperDefaultWatch } from './helper/helper-default-watch.ts';
import { climbLadder } from './ladder/ladder.ts';
import { startWeighing } from './ladder/weighing.ts';
import { companysAccounts, worksOnCompanysAccounts } from './pool/accounts-for.ts';
import type { RouteRequest } from './route-request.ts';
import { noModelError, setupError } from './why/route-failure.ts';

/** Picks the model, the account and the effort of a turn or a helper call. It writes nothing. */
export class ModelRouter {
  readonly helperWatch: HelperDefaultWatch;
  readonly late: FailedLately;

  constructor(
    private readonly services: Pick<
      Services,
      'clock' | 'log' | 'kv' | 'settings' | 'agents' | 'accounts' | 'engines' | 'catalog' | 'router'
    >,
  ) {
    this.helperWatch = new HelperDefaultWatch(services);
    this.late = new FailedLately(services.clock);
  }

  /** Fails as `unavailable` when nothing can run, with `retryAfterMs` where the end of that is known. */
  async route(request: RouteRequest): Promise<Route> {
    const route = await this.pick(request);
    if (request.agent.id === systemId && !request.exclude?.length) attempt(() => this.helperWatch.saw(route));
    return route;
  }

  /** The same decision, without a word in the log. */
  async pick(request: RouteRequest): Promise<Route> {
    const { catalog } = this.services;
    const isEmpty = () => catalog.index().available.length === 0;
    // An account that was added a moment ago may still wait to be listed.
    if (isEmpty()) await catalog.flush();
    if (isEmpty()) await catalog.refresh();
    const accounts = this.#accountsOf(request);
    if (isEmpty()) throw noModelError(accounts, catalog.index().models);
    const climb = (exclude: readonly string[]) =>
      climbLadder(startWeighing(this.services, { ...request, exclude }, accounts, this.helperWatch.medians));
    const { exclude = [] } = request;
    for (const late of [this.late.ids, this.late.quietIds]) {
      const route = late.length > 0 ? attempt(() => climb([...exclude, ...late])) : undefined;
      if (route) return route;
    }
    return climb(exclude);
  }

  #accountsOf({ agent: { id, name }, companys }: RouteRequest): readonly Account[] {
    const { services } = this;
    if (!companys && !worksOnCompanysAccounts(services, id)) return services.accounts.list();
    const shared = companysAccounts(services);
    if (shared.some(({ enabled }) => enabled)) return shared;
    throw setupError(
      `${name} works for the company and runs here only on plans the company shares with this PC – none is switched on here yet.`,
    );
  }
}

/**
 * The accounts that took a request lately and did not serve it, though nothing is known to be wrong with them. They are
 * asked last: their next failure would cost up to ten minutes again.
 */
class FailedLately {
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
