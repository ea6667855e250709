import { attempt } from '../../../common/attempt.ts';
import { backoffDelay, backoffTable } from '../../../common/backoff.ts';
import { systemId } from '../../../common/ids.ts';
import { quotaLeftPercent } from '../../../common/models/accounts/usage-windows.ts';
import { isCliProvider } from '../../../common/models/coding-agents.ts';
import { pinnedRouting } from '../../../common/models/routing-choice.ts';
import type { Account } from '../../../common/records/account.ts';
import type { Route } from '../../../common/records/route.ts';
import type { Clock } from '../../../common/time/clock.ts';
import type { Services } from '../../services.ts';
import { isFastEnough, medianText } from './helper/fast-helper-choice.ts';
import { headroomOf, isCodexPlan, leastHeadroomPercent, planAccountsWithHeadroom } from './helper/helper-default.ts';
import { climbLadder } from './ladder/ladder.ts';
import { startWeighing } from './ladder/weighing.ts';
import { pinSourceWords } from './policy/effective-policy.ts';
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

/** Logs when the helper calls leave their default model, and when they are back. */
class HelperDefaultWatch {
  /** By model, the median milliseconds of the companion's recent calls on it. */
  readonly medians = new Map<string, number>();
  /** The model that the helper calls are on while they are away from the default. */
  away?: string;
  #lastDefault?: string;

  constructor(private readonly services: Pick<Services, 'clock' | 'log' | 'settings' | 'accounts'>) {}

  saw({ modelId, reason }: Route): void {
    const { settings, accounts, clock, log } = this.services;
    const { away } = this;
    if (reason.includes(pinSourceWords.helper)) {
      [this.away, this.#lastDefault] = [undefined, modelId];
      if (!away) return;
      const quota = planQuotaText(accounts.list(), clock.now());
      log.info('helper calls are back on the helper default', {
        reason: 'codex plan quota is enough again',
        from: away,
        to: modelId,
        quota,
      });
      return;
    }
    const chosen = pinnedRouting(settings.get().routing, 'decision');
    this.away = chosen && !isCliProvider(chosen) ? undefined : modelId;
    if (!this.away || this.away === away) return;
    const median = this.medians.get(modelId);
    log.warn('helper calls left the helper default', {
      reason: whyAway(accounts.list(), clock.now()),
      from: away ?? this.#lastDefault ?? 'helper default (not used since start)',
      to: modelId,
      quota: planQuotaText(accounts.list(), clock.now()),
      speed: median === undefined ? 'not measured yet' : medianText(median),
      subconscious: isFastEnough(median) ? 'waits for it' : 'runs beside the turns (no model known fast)',
    });
  }
}

/** Labels often hold an e-mail address, which is shortened for the log. */
function planQuotaText(accounts: readonly Account[], now: number): string {
  const quotas = accounts.filter(isCodexPlan).map(({ label, limits }) => {
    const left = quotaLeftPercent(limits, now);
    return `${label.replace(/([\p{L}\p{N}])[^\s@()<>]*@/gu, '$1…@')} ${left === undefined ? '?' : Math.round(left)} %`;
  });
  return quotas.join(', ') || 'no Codex plan login';
}

function whyAway(accounts: readonly Account[], now: number): string {
  const plans = accounts.filter(isCodexPlan);
  if (plans.length === 0) return 'no Codex plan login connected';
  const most = Math.max(...plans.map((plan) => headroomOf(plan, now)));
  if (most < leastHeadroomPercent) return `codex plan headroom ${Math.round(most)} % < ${leastHeadroomPercent} %`;
  return planAccountsWithHeadroom(plans, now).length > 0
    ? 'no small Codex model usable on a plan with quota left (not listed, excluded or outside the helper band)'
    : 'no Codex plan login can run now (signed out or cooling)';
}
