import { dropUndefined } from '../../../common/columns.ts';
import { OstrelError } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { Account } from '../../../common/records/account.ts';
import type { CatalogModel } from '../../../common/records/catalog-model.ts';
import type { Route } from '../../../common/records/route.ts';
import type { Run } from '../../../common/records/run.ts';
import type { Services } from '../../services.ts';

/** The router's answer with the records that it names: what one attempt of a turn runs on. */
export interface TurnRoute extends Route {
  account: Account;
  entry: CatalogModel;
  /** The provider's name for the model. */
  model: string;
  modelName: string;
}

export function turnRouteOf({ catalog, accounts }: Services, route: Route): TurnRoute {
  const entry = catalog.get(route.modelId);
  const account = accounts.get(route.accountId);
  if (!entry || !account) throw new OstrelError('unavailable', 'The chosen model or its account is gone.');
  return { ...route, account, entry, model: entry.model, modelName: entry.name };
}

/** What the run's record keeps of it. The agent's next route starts from there. */
export function runRouteFields(route: TurnRoute): Partial<Run> {
  const { engine, modelId, effort, accountId, category, by, effortBy, standIn, bound, apart, reason, alternatives } =
    route;
  const why: JsonObject = dropUndefined({ category, by, effortBy, standIn, bound, apart, reason, alternatives });
  return { engine, model: modelId, effort, accountId, route: why };
}
