import type { ModelTier } from '../../../../common/models/model-tiers.ts';
import { tierIndex } from '../../../../common/models/model-tiers.ts';
import { servesWork } from '../../../../common/models/models-for-use.ts';
import { pinnedRouting } from '../../../../common/models/routing-choice.ts';
import type { Account } from '../../../../common/records/account.ts';
import type { CatalogModel } from '../../../../common/records/catalog-model.ts';
import { accountServes } from '../../../../common/records/catalog-model.ts';
import type { Services } from '../../../services.ts';
import { planAccountsWithHeadroom } from '../../routing/helper/helper-default.ts';

/** The purposes for which the decision service asks the plan directly. */
export const leanTiers: Partial<Record<string, ModelTier>> = { route: 'strong', 'call gate': 'small' };

export interface LeanCandidate {
  account: Account;
  model: CatalogModel;
}

/** Each ChatGPT plan login with quota to spare, best first, with its model that is nearest to the tier. */
export function leanCandidates({ accounts, catalog, clock }: Services, tier: ModelTier): LeanCandidate[] {
  const distance = (model: CatalogModel) => Math.abs(tierIndex(model.tier) - tierIndex(tier));
  const nearestFirst = (a: CatalogModel, b: CatalogModel) =>
    distance(a) - distance(b) ||
    tierIndex(b.tier) - tierIndex(a.tier) ||
    (b.smarts ?? 0) - (a.smarts ?? 0) ||
    b.model.localeCompare(a.model, 'en', { numeric: true });
  return planAccountsWithHeadroom(accounts.list(), clock.now()).flatMap((account) => {
    const served = catalog.index().available.filter((model) => accountServes(account, model) && servesWork(model));
    const [model] = served.sort(nearestFirst);
    return model ? { account, model } : [];
  });
}

/** A Decisions model in the settings is not passed over for the plan. */
export function leanAvailable(services: Services, purpose: string | undefined): boolean {
  const tier = leanTiers[purpose ?? ''];
  const chosen = pinnedRouting(services.settings.get().routing, 'decision');
  const name = chosen?.slice(chosen.indexOf(':') + 1);
  return !!tier && leanCandidates(services, tier).some(({ model }) => !name || model.model === name);
}
