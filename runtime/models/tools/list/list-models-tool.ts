import { is } from '../../../../common/fields/is.ts';
import { categoryWords, workCategories } from '../../../../common/models/work-categories.ts';
import { defineTool } from '../../../tools/define-tool.ts';
import { reversibleEffect } from '../../../tools/tool-effect.ts';
import { decisionModelsText } from './decision-models-text.ts';
import { modelListText } from './model-list-text.ts';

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
