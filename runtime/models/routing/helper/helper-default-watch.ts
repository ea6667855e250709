import { quotaLeftPercent } from '../../../../common/models/accounts/usage-windows.ts';
import { isCliProvider } from '../../../../common/models/coding-agents.ts';
import { pinnedRouting } from '../../../../common/models/routing-choice.ts';
import type { Account } from '../../../../common/records/account.ts';
import type { Route } from '../../../../common/records/route.ts';
import type { Services } from '../../../services.ts';
import { pinSourceWords } from '../policy/effective-policy.ts';
import { isFastEnough, medianText } from './fast-helper-choice.ts';
import { headroomOf, isCodexPlan, leastHeadroomPercent, planAccountsWithHeadroom } from './helper-default.ts';

/** Logs when the helper calls leave their default model, and when they are back. */
export class HelperDefaultWatch {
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
