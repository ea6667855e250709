import { isCooling } from '../../../../common/models/accounts/blocked.ts';
import { mergeUsage } from '../../../../common/models/accounts/merge-usage.ts';
import type { Account } from '../../../../common/records/account.ts';
import { cutText, firstLine } from '../../../../common/text/cut-text.ts';
import type { AccountCheck } from '../../../engines/contract/engine.ts';
import type { Services } from '../../../services.ts';
import { maskKeys } from '../keys/mask-keys.ts';

/** Turns an engine's answer into the account's next record. */
export class CheckReadings {
  readonly #logged = new Map<string, string | undefined>();

  constructor(private readonly services: Pick<Services, 'clock' | 'log' | 'outside' | 'secrets'>) {}

  /** Nothing when the record stays: a passing failure in the background leaves the last good state in place. */
  next(account: Account, answer: AccountCheck, background: boolean): Account | undefined {
    const now = this.services.clock.now();
    const checkMessage = this.#message(account.id, answer);
    const hasState = account.state !== 'unknown';
    if (background && hasState && answer.state === 'error' && !answer.lasting && !answer.missing) {
      const isNews = account.state === 'error' && checkMessage && checkMessage !== account.checkMessage;
      return isNews ? { ...account, checkMessage } : undefined;
    }
    // A refused key waits for a good one, not for the clock.
    const cooling = isCooling(account, now) && (account.auth === 'cli' || answer.state !== 'needs_login');
    return {
      ...account,
      state: !account.enabled ? 'disabled' : answer.state === 'ok' && cooling ? 'cooling' : answer.state,
      plan: answer.plan ?? account.plan,
      email: answer.email ?? account.email,
      limits: answer.limits ? mergeUsage(account.limits, answer.limits) : account.limits,
      coolingUntil: cooling ? account.coolingUntil : undefined,
      hold: answer.state === 'needs_login' && account.hold?.reason === 'key' ? undefined : account.hold,
      checkedAt: now,
      checkMessage,
    };
  }

  /** The same failure is logged once. */
  #message(id: string, answer: AccountCheck): string | undefined {
    const said = answer.state === 'error' ? maskKeys(this.services, answer.message ?? '') : '';
    const message = cutText(firstLine(said.trim()).trim().replaceAll(' · ', ', '), 120) || undefined;
    if (message && message !== this.#logged.get(id)) {
      this.services.log.warn('account check failed', { account: id, message });
    }
    this.#logged.set(id, message);
    return message;
  }
}
