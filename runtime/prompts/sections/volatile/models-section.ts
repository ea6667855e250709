import { asLines } from '../../../../common/text/wording.ts';
import { modelsPromptLine, usableModels } from '../../../models/tools/list/models-prompt-line.ts';
import type { Services } from '../../../services.ts';
import type { PromptRequest } from '../prompt.ts';

/** What the turn runs on, so that an agent neither guesses its model nor grinds on with one that is too small. */
export function modelsSection(
  services: Services,
  { agent, route }: Pick<PromptRequest, 'agent' | 'route'>,
  tools: ReadonlySet<string>,
): string {
  const model = services.catalog.get(route.modelId);
  if (!model) return '';
  const effort = model.efforts.length > 0 ? `, effort ${route.effort}` : '';
  const choices = tools.has('models.list') ? '; models.list shows the choices' : '';
  return asLines([
    '## My model',
    `I run on ${model.name} (${model.id}; tier ${model.tier}${effort}).`,
    tools.has('model.set') &&
      `When the work needs a stronger model, or a cheaper one would do, I change it with model.set${choices}.`,
    tools.has('model.set') && modelsPromptLine(usableModels(services, agent.id), services.runs.modelUses()),
  ]);
}
