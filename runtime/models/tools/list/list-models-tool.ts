import { attempt } from '../../../../common/attempt.ts';
import { is } from '../../../../common/fields/is.ts';
import { sourceKind } from '../../../../common/models/accounts/source-kind.ts';
import { modelsForUse } from '../../../../common/models/models-for-use.ts';
import { categoryWords, workCategories } from '../../../../common/models/work-categories.ts';
import { accountServes, type CatalogModel } from '../../../../common/records/catalog-model.ts';
import type { Services } from '../../../services.ts';
import { defineTool } from '../../../tools/define-tool.ts';
import { reversibleEffect } from '../../../tools/tool-effect.ts';
import { isDecisionEntry } from '../../catalog/entries/model-functions.ts';
import { decisionStatus, embeddingStatus, modelUsesLine } from '../../uses/model-uses.ts';
import { maxListedModels, modelListText } from './model-list-text.ts';
import { idWithName } from './model-words.ts';

export const listModelsTool = defineTool({
  name: 'models.list',
  description:
    'Compares the models I can use, best first for a kind of work. Each with tier, source, efforts, fit, price per 1M tokens, Artificial Analysis index and our smarts; I ask for one with model.set.',
  fields: {
    category: is
      .oneOf(workCategories)
      .maybe()
      .about("Default my mode's; decision and embeddings show what answers those now."),
    includeUnavailable: is.boolean.maybe().about('Also those that cannot run now, with why.'),
  },
  category: 'read',
  does: 'reads',
  shows: 'theirs',
  needs: {},
  describe: ({ category }) => reversibleEffect(`List models${category ? ` for ${categoryWords(category)}` : ''}`),
  async run(args, { services, agent, mode }) {
    const { catalog, modes, agents } = services;
    if (catalog.index().available.length === 0) await catalog.refresh().catch(() => {});
    if (args.category === 'decision' || args.category === 'embeddings')
      return decisionModelsText(services, args.category);
    return modelListText(services, agents.get(agent.id) ?? agent, modes.get(mode), args);
  },
});

/** What answers decisions or search by meaning now, and what else could. */
function decisionModelsText(services: Services, use: 'decision' | 'embeddings'): string {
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
