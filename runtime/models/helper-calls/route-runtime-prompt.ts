import { OstrelError } from '../../../common/errors.ts';
import type { Effort } from '../../../common/models/effort-levels.ts';
import type { Route } from '../../../common/records/route.ts';
import { helperAgent } from '../routing/helper/helper-agent.ts';
import type { ModelRouter } from '../routing/model-router.ts';
import type { RouteRequest } from '../routing/route-request.ts';

/** The route of a helper call: a cheap model, and a frontier one only where there is no other. */
export async function routeRuntimePrompt(
  { router }: { router: Pick<ModelRouter, 'route'> },
  purpose: string,
  more: Pick<RouteRequest, 'needs' | 'exclude' | 'picked' | 'nearby'> = {},
  effort?: Effort,
): Promise<Route> {
  const routeUnder = (modelPolicy: RouteRequest['agent']['modelPolicy']) =>
    router.route({
      agent: { ...helperAgent, modelPolicy },
      mode: { category: 'cheap-chat' },
      text: purpose,
      previous: effort && { modelId: '', effort, explicit: true, asked: 'effort' },
      ...more,
    });
  try {
    return await routeUnder({ costMode: 'economy', ceilingTier: 'strong' });
  } catch (error) {
    if (!(error instanceof OstrelError) || error.code !== 'unavailable') throw error;
    return routeUnder({ costMode: 'economy' });
  }
}
