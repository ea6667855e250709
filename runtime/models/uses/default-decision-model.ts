import { servesWork } from '../../../common/models/models-for-use.ts';
import type { CatalogModel } from '../../../common/records/catalog-model.ts';
import { accountServes } from '../../../common/records/catalog-model.ts';
import type { Services } from '../../services.ts';
import { helperOrder, pickHelperModel, planAccountsWithHeadroom } from '../routing/helper/helper-default.ts';
import { accountAccess } from '../routing/pool/account-access.ts';

/** What answers decisions while no model is chosen for them. */
export function defaultDecisionModel(services: Services): { model: CatalogModel; accountId: string } | undefined {
  const access = accountAccess(services);
  const models = services.catalog.index().available.filter(servesWork);
  const plans = planAccountsWithHeadroom(access.accounts, access.now);
  const planOf = (model: CatalogModel) => plans.find((plan) => accountServes(plan, model));
  const onPlan = pickHelperModel(models.filter(planOf));
  const model = onPlan ?? models.filter((one) => access.accountsFor(one).length > 0).sort(helperOrder)[0];
  const account = model && (planOf(model) ?? access.accountsFor(model)[0]);
  return model && account && { model, accountId: account.id };
}
