import { coolingState } from '../../../common/models/accounts/blocked.ts';
import { runnableAccounts } from '../../../common/models/accounts/runnable-accounts.ts';
import type { HeldCause } from '../../../common/org/line-waits.ts';
import type { HeldWork } from '../../../common/records/activity.ts';
import type { Message } from '../../../common/records/message.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import { unrefTimers } from '../../../common/time/timers.ts';
import { shortPause } from '../../models/routing/why/waits.ts';
import type { Services } from '../../services.ts';
import type { Wake } from '../../tasks/wakes/wake.ts';
import { agentActivityOf } from '../agent-activity.ts';
import type { NoRoute } from '../route/no-route.ts';
import { dueWakes } from './claim-work.ts';
import { tellHeld } from './tell-held.ts';

/** The agents whose work nothing can run now. Their wakes stay in the queue, and whoever waits for them is told why. */
export class WorkHolds {
  readonly #holds = new Map<string, { cause: NoRoute; timer: unknown }>();

  constructor(
    private readonly services: Services,
    private readonly tryAgain: (agentId: string) => void,
  ) {}

  get agentIds(): string[] {
    return [...this.#holds.keys()];
  }

  agentIdsFor(cause: HeldCause): string[] {
    return this.agentIds.filter((agentId) => this.#holds.get(agentId)?.cause.cause === cause);
  }

  get(agentId: string): HeldWork | undefined {
    const cause = this.#holds.get(agentId)?.cause;
    const wakes = cause ? dueWakes(this.services, agentId) : [];
    if (!cause || wakes.length === 0) return undefined;
    return { ...cause, taskIds: [...new Set(wakes.flatMap(({ taskId }) => taskId ?? []))] };
  }

  /** `wakes`: the work that waits. */
  hold(agentId: string, cause: NoRoute, wakes: readonly Wake[]): void {
    const { services } = this;
    const before = this.#holds.get(agentId);
    unrefTimers.clear(before?.timer);
    const wait = Math.max(secondMs, Math.min(minuteMs, (cause.until ?? Infinity) - services.clock.now()));
    this.#holds.set(agentId, { cause, timer: unrefTimers.set(() => this.tryAgain(agentId), wait) });
    for (const wake of wakes) tellHeld(services, wake, cause);
    if (before?.cause.why === cause.why) return;
    services.log.info('work held', { agentId, cause: cause.cause, why: cause.why });
    agentActivityOf(services.bus).announce();
  }

  /** Whoever writes again wants it tried again: accounts that rest after a failure are asked at once, as by "Retry". */
  heardFrom({ authorKind, conversationId }: Message): void {
    const { accounts, catalog, chats, clock } = this.services;
    if (authorKind !== 'human' || !this.agentIds.some((agentId) => chats.isMember(conversationId, agentId))) return;
    catalog.askAgain();
    const now = clock.now();
    for (const account of runnableAccounts(accounts.list())) {
      const block = coolingState(account, now);
      if (block ? shortPause(block, now) : account.state === 'unreachable') accounts.tryAgain(account.id);
    }
  }

  lift(agentId: string): void {
    unrefTimers.clear(this.#holds.get(agentId)?.timer);
    this.#holds.delete(agentId);
  }

  liftAll(): void {
    for (const agentId of this.#holds.keys()) this.lift(agentId);
  }
}
