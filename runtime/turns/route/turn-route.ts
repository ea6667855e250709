import { dropUndefined } from '../../../common/columns.ts';
import { OstrelError } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import { staysNearby } from '../../../common/models/providers.ts';
import type { Account } from '../../../common/records/account.ts';
import type { CatalogModel } from '../../../common/records/catalog-model.ts';
import type { Route } from '../../../common/records/route.ts';
import type { Run } from '../../../common/records/run.ts';
import type { Services } from '../../services.ts';
import { isHomeTurn } from '../../visibility/words-nearby.ts';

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

/**
 * What the run's record keeps of it. The agent's next route starts from there. What the turn was told at home stays there,
 * also when another model goes on with it.
 */
export function runRouteFields(route: TurnRoute, before?: Run): Partial<Run> {
  const { engine, modelId, effort, accountId, category, by, effortBy, standIn, bound, apart, reason, alternatives } =
    route;
  const isHome = bound !== undefined && staysNearby(route.account) && route.entry.caps.passedOn !== true;
  const home = isHome || isHomeTurn(before) || undefined;
  const why: JsonObject = dropUndefined({ category, by, effortBy, standIn, bound, home, apart, reason, alternatives });
  return { engine, model: modelId, effort, accountId, route: why };
}
