import { errorData } from '../../../common/error-data.ts';
import { errorText, OstrelError } from '../../../common/errors.ts';
import { accountReady } from '../../../common/models/accounts/blocked.ts';
import { paidUseCause } from '../../../common/models/accounts/paid-use.ts';
import { runnableAccounts } from '../../../common/models/accounts/runnable-accounts.ts';
import type { Account } from '../../../common/records/account.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import { endStandIn, modelsStoodInFor } from '../../models/routing/policy/bond.ts';
import type { RouteRequest } from '../../models/routing/route-request.ts';
import type { Services } from '../../services.ts';
import type { NoRoute } from './no-route.ts';
import { noRouteOf } from './no-route.ts';
import type { TurnRoute } from './turn-route.ts';
import { turnRouteOf } from './turn-route.ts';

const leastCheckGapMs = minuteMs;
const checkWaitMs = 30 * secondMs;

/** The one place where a turn gets its model. */
export class RouteChooser {
  /** By account: the latest check that a refused route asked for. Agents that are refused together share it. */
  readonly #checks = new Map<string, { at: number; done: Promise<void> }>();

  constructor(private readonly services: Services) {}

  /** `exclude`: the accounts that failed in this turn, and the models that declined it. */
  async choose(request: RouteRequest, exclude: readonly string[] = []): Promise<TurnRoute | NoRoute> {
    const { kv } = this.services;
    const away = modelsStoodInFor(kv, request.agent.id);
    if (away.length > 0) await this.#checkDoubtful(exclude);
    const first = await this.#route({ ...request, exclude });
    if (!('why' in first)) {
      if (away.includes(first.modelId)) endStandIn(kv, first.modelId);
      return first;
    }
    await this.#checkDoubtful(exclude);
    const second = await this.#route({ ...request, exclude });
    return 'why' in second && second.bound ? { ...second, offer: await this.#offer(request) } : second;
  }

  /** Whoever writes may have started their server since. */
  forgetChecks(): void {
    this.#checks.clear();
  }

  async #checkDoubtful(exclude: readonly string[]): Promise<void> {
    const { catalog } = this.services;
    const checks = Promise.all([
      ...this.#doubtfulAccounts(exclude).map(({ id }) => this.#check(id)),
      // Somebody may have loaded a model since.
      catalog.look('local'),
    ]);
    await waitAtMost(
      checkWaitMs,
      checks.then(() => catalog.flush()),
    );
  }

  /** Which model would do the work, if the person let any. */
  async #offer(request: RouteRequest): Promise<NoRoute['offer']> {
    const { agent, conversationId, picked } = request;
    const other = await this.#route({ ...request, free: true });
    if ('why' in other) return undefined;
    return { agentId: agent.id, conversationId: picked ? conversationId : undefined, model: other.modelName };
  }

  async #route(request: RouteRequest): Promise<TurnRoute | NoRoute> {
    const { services } = this;
    try {
      return turnRouteOf(services, await services.router.route(request));
    } catch (error) {
      // A picture that no model can look at holds nothing up: the agent is told that it is not attached.
      if (request.needs?.vision) return this.#route({ ...request, needs: { ...request.needs, vision: false } });
      if (!(error instanceof OstrelError)) services.log.error('routing failed', { error: errorText(error) });
      return noRouteOf(services, errorData(error));
    }
  }

  /** A plan whose reading ran out with its window, or a local server that may have been started since. */
  #doubtfulAccounts(exclude: readonly string[]): Account[] {
    const { accounts, clock } = this.services;
    const isUnread = (account: Account) =>
      accountReady(account) && !account.credits && paidUseCause(account, clock.now()) === 'extra_usage_unverified';
    return runnableAccounts(accounts.list()).filter(
      (account) => !exclude.includes(account.id) && (account.state === 'unreachable' || isUnread(account)),
    );
  }

  /** A check announces its account, which has held work routed again: without the gap, that would never end. */
  #check(accountId: string): Promise<void> {
    const now = this.services.clock.now();
    const last = this.#checks.get(accountId);
    if (last && Math.abs(now - last.at) < leastCheckGapMs) return last.done;
    const done = this.services.accounts.checkNow(accountId).catch(() => {});
    this.#checks.set(accountId, { at: now, done });
    return done;
  }
}
