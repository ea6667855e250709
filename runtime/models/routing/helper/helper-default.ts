import { engineAccounts } from '../../../../common/models/accounts/account-order.ts';
import { billingClass } from '../../../../common/models/accounts/billing-class.ts';
import { quotaLeftPercent } from '../../../../common/models/accounts/usage-windows.ts';
import type { Effort } from '../../../../common/models/effort-levels.ts';
import { tierIndex } from '../../../../common/models/model-tiers.ts';
import type { Account } from '../../../../common/records/account.ts';
import type { CatalogModel } from '../../../../common/records/catalog-model.ts';
import { accountServes } from '../../../../common/records/catalog-model.ts';
import { compareText } from '../../../../common/text/compare-text.ts';
import type { Pin } from '../policy/effective-policy.ts';
import type { CandidatePool } from '../pool/candidate-pool.ts';
import type { RouteRequest } from '../route-request.ts';

// The runtime's own short calls go to a small model of a ChatGPT plan, while that plan has quota to spare.

export const leastHeadroomPercent = 20;

export function isCodexPlan(account: Account): boolean {
  return account.enabled && account.provider === 'codex' && billingClass(account) === 'plan';
}

/** An account without a reading counts as unused. */
export function headroomOf(account: Account, now: number, model?: string): number {
  return quotaLeftPercent(account.limits, now, model) ?? 100;
}

/** Best first. */
export function planAccountsWithHeadroom(accounts: readonly Account[], now: number): Account[] {
  return engineAccounts(accounts, 'codex', now).filter(
    (account) => isCodexPlan(account) && headroomOf(account, now) >= leastHeadroomPercent,
  );
}

/** Smallest and cheapest first; of equals, one that no newer version has replaced. */
export function helperOrder(a: CatalogModel, b: CatalogModel): number {
  return (
    tierIndex(a.tier) - tierIndex(b.tier) ||
    (a.relCost ?? 1) - (b.relCost ?? 1) ||
    Number(Boolean(a.newer)) - Number(Boolean(b.newer)) ||
    compareText(a.id, b.id)
  );
}

export function pickHelperModel(models: readonly CatalogModel[]): CatalogModel | undefined {
  const made = models.filter(({ model }) => /raze/i.test(model));
  const newest = made.sort((a, b) => b.model.localeCompare(a.model, 'en', { numeric: true }))[0];
  return newest ?? models.toSorted(helperOrder)[0];
}

export function helperDefaultRoute(
  { previous }: RouteRequest,
  pool: CandidatePool,
): (Pin & { effort: Effort; accountIds: string[] }) | undefined {
  const plans = planAccountsWithHeadroom(pool.access.accounts, pool.access.now);
  if (plans.length === 0) return undefined;
  const served = pool.index.available.filter((model) => plans.some((plan) => accountServes(plan, model)));
  const model = pickHelperModel(served.filter((one) => !one.functions && !pool.unusable(one) && pool.inBand(one)));
  const effort = (previous?.asked === 'effort' && previous.effort) || 'low';
  return model && { modelId: model.id, source: 'helper', effort, accountIds: plans.map(({ id }) => id) };
}
