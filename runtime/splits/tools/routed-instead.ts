import type { SplitGroup, SplitPart } from '../../../common/records/split.ts';
import { capitalized } from '../../../common/text/cut-text.ts';
import type { Services } from '../../services.ts';
import { partRoute } from '../../turns/route/part-route.ts';
import { factsOf } from '../parts/part-facts.ts';

/** Says it at once when the model that a part names would not run it. */
export async function routedInstead(
  services: Services,
  group: SplitGroup,
  part: SplitPart,
): Promise<string | undefined> {
  const { model, brief } = part;
  // Only a model's id holds one.
  if (!model?.includes(':')) return undefined;
  try {
    const agent = services.agents.require(group.agentId);
    const mode = group.modeKey ?? agent.mode;
    const request = partRoute(services, { ...agent, mode }, factsOf(services, group, part), brief);
    const { modelId, reason } = await services.router.pick(request);
    if (modelId === model) return undefined;
    const name = services.catalog.get(modelId)?.name ?? modelId;
    return `${capitalized(reason.split(' · ')[0] ?? '')}. It will run on ${name} (${modelId}).`;
  } catch {
    return undefined;
  }
}
