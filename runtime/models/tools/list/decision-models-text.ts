import { attempt } from '../../../../common/attempt.ts';
import { sourceKind } from '../../../../common/models/accounts/source-kind.ts';
import { modelsForUse } from '../../../../common/models/models-for-use.ts';
import type { CatalogModel } from '../../../../common/records/catalog-model.ts';
import { accountServes } from '../../../../common/records/catalog-model.ts';
import type { Services } from '../../../services.ts';
import { isDecisionEntry } from '../../catalog/entries/model-functions.ts';
import { decisionStatus, embeddingStatus, modelUsesLine } from '../../uses/model-uses.ts';
import { maxListedModels } from './model-list-text.ts';
import { idWithName } from './model-words.ts';

/** What answers decisions or search by meaning now, and what else could. */
export function decisionModelsText(services: Services, use: 'decision' | 'embeddings'): string {
  const { available } = services.catalog.index();
  const models = use === 'decision' ? available.filter(isDecisionEntry) : modelsForUse(use, available);
  const accounts = services.accounts.list();
  const line = (model: CatalogModel) => {
    const account = accounts.find((one) => one.enabled && accountServes(one, model));
    return `- ${idWithName(model)} · ${sourceKind(model, account)}`;
  };
  const now = attempt(() =>
    modelUsesLine({ decision: decisionStatus(services), embeddings: embeddingStatus(services) }),
  );
  const connected = `${use === 'decision' ? 'Decision' : 'Embedding'} models connected`;
  return [
    ...(now ? [`Now: ${now}`] : []),
    models.length > 0
      ? `${connected} (settings.json routing.${use} takes the id):`
      : `${connected}: none (skill ai-providers shows the ways to add one).`,
    ...models.slice(0, maxListedModels).map(line),
  ].join('\n');
}
