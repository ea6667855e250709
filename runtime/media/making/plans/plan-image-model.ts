import { OstrelError } from '../../../../common/errors.ts';
import type { Account } from '../../../../common/records/account.ts';
import { accountServes, type CatalogModel } from '../../../../common/records/catalog-model.ts';
import { pickHelperModel } from '../../../models/routing/helper/helper-default.ts';

/** The model only calls the image tool, so the one that takes least of the plan will do. */
export function planImageModel(catalog: readonly CatalogModel[], account: Account): string {
  const models = catalog.filter(
    (model) => model.engine === 'codex' && model.available && accountServes(account, model),
  );
  const best = pickHelperModel(models);
  if (best) return best.model;
  throw new OstrelError(
    'unavailable',
    'Codex lists no model for this account yet. Check the account in Settings › Models.',
  );
}
