import { isLocalAccount } from '../../../common/models/providers.ts';
import type { Account } from '../../../common/records/account.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { dayMs, minuteMs } from '../../../common/time/durations.ts';

interface RefusedModel {
  why: string;
  until: number;
  /** The account's list no longer names it. */
  isUnlisted?: boolean;
}

/** A server of the person's own is asked again soon: it costs nothing, and they may have loaded the model. */
const restMs = (account: Account) => (isLocalAccount(account) ? 10 * minuteMs : dayMs);

/**
 * What an account's list offers and its service refuses. It is offered again once the list names it anew, the account gets
 * another key, or the person asks again; time is only the last of these, and a restart asks anew too.
 */
export class RefusedModels {
  readonly #byAccount = new Map<string, Map<string, RefusedModel>>();

  constructor(private readonly clock: Pick<Clock, 'now'>) {}

  add(account: Account, model: string, why: string, forMs = restMs(account)): void {
    const refused = this.#byAccount.get(account.id) ?? new Map<string, RefusedModel>();
    this.#byAccount.set(account.id, refused.set(model, { why, until: this.clock.now() + forMs }));
  }

  why(accountId: string, model: string): string | undefined {
    const refused = this.#byAccount.get(accountId)?.get(model);
    return refused && refused.until > this.clock.now() ? refused.why : undefined;
  }

  /** The account was asked for its models. */
  listed(accountId: string, models: readonly { model: string }[]): void {
    const refused = this.#byAccount.get(accountId);
    for (const [model, refusal] of refused ?? []) {
      const isListed = models.some((listed) => listed.model === model);
      if (isListed && refusal.isUnlisted) refused?.delete(model);
      else refusal.isUnlisted = !isListed;
    }
  }

  /** Says whether there was anything to forget. */
  forget(accountId?: string): boolean {
    if (accountId !== undefined) return this.#byAccount.delete(accountId);
    const hadAny = this.#byAccount.size > 0;
    this.#byAccount.clear();
    return hadAny;
  }

  /** When the next one is over. */
  get nextEnd(): number | undefined {
    const now = this.clock.now();
    const ends = [...this.#byAccount.values()].flatMap((refused) => [...refused.values()].map(({ until }) => until));
    return ends.filter((until) => until > now).sort((a, b) => a - b)[0];
  }
}
