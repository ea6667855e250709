import { OstrelError } from '../../../../common/errors.ts';
import { tierIndex } from '../../../../common/models/model-tiers.ts';
import type { Account } from '../../../../common/records/account.ts';
import { accountServes, type CatalogModel } from '../../../../common/records/catalog-model.ts';

const smallFamily = /raze/i;

/** The model only calls the image tool, so the one that takes least of the plan will do. */
export function planImageModel(catalog: readonly CatalogModel[], account: Account): string {
  const models = catalog.filter(
    (model) => model.engine === 'codex' && model.available && accountServes(account, model),
  );
  const [best] = [
    ...models
      .filter(({ model }) => smallFamily.test(model))
      .sort((a, b) => b.model.localeCompare(a.model, 'en', { numeric: true })),
    ...models.sort((a, b) => tierIndex(a.tier) - tierIndex(b.tier) || (a.relCost ?? 1) - (b.relCost ?? 1)),
  ];
  if (best) return best.model;
  throw new OstrelError(
    'unavailable',
    'Codex lists no model for this account yet. Check the account in Settings › Models.',
  );
}
