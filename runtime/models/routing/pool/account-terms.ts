import { billingClass } from '../../../../common/models/accounts/billing-class.ts';
import { quotaLeftPercent } from '../../../../common/models/accounts/usage-windows.ts';
import { isCliProvider } from '../../../../common/models/coding-agents.ts';
import { isLocalProvider } from '../../../../common/models/providers.ts';
import { routingOf } from '../../../../common/models/routing-choice.ts';
import type { Account } from '../../../../common/records/account.ts';
import type { Settings } from '../../../../common/settings/settings.ts';

/** What running on an account does to a model's score. */
export interface AccountTerms {
  /** How much of the model's cost is felt: all of it on a key, little on a plan with quota to spare. */
  costFactor: number;
  bonus: number;
}

const headroomWeight = 0.2;
const workPlanBonus = 0.3;
const workPlanLeastQuota = 20;

export function accountTerms(account: Account, now: number, model: string, workPlan?: string): AccountTerms {
  const billing = billingClass(account);
  if (billing === 'paid') return { costFactor: 1, bonus: 0 };
  if (billing === 'free') {
    return { costFactor: account.auth === 'local' || isLocalProvider(account.provider) ? 0 : 0.5, bonus: 0 };
  }
  const left = quotaLeftPercent(account.limits, now, model);
  const headroom = left === undefined ? 0 : ((left - 50) / 100) * headroomWeight;
  const isWorkPlan = account.provider === workPlan && (left ?? 100) >= workPlanLeastQuota;
  return {
    costFactor: account.credits || left === undefined ? 0.3 : left < 10 ? 1 : left < 30 ? 0.5 : 0.15,
    bonus: headroom + (isWorkPlan ? workPlanBonus : 0),
  };
}

/** The provider whose plan is favoured for work. */
export function workPlan(routing: Settings['routing'], accounts: readonly Account[]): string | undefined {
  const choice = routingOf(routing, 'work');
  if (choice !== 'auto') return isCliProvider(choice) ? choice : undefined;
  const isClaudePlan = (account: Account) =>
    account.enabled && account.provider === 'claude' && billingClass(account) === 'plan';
  return accounts.some(isClaudePlan) ? 'claude' : undefined;
}
