import { modelStance } from '../../models/routing/model-stance.ts';
import type { Handler } from '../registrar.ts';

export const previewRoute: Handler<'routing.preview'> = (
  { agentId, conversationId, text, mode, ignorePin },
  { services },
) => {
  const agent = services.org.require(agentId);
  const modelPolicy = ignorePin && !conversationId ? { ...agent.modelPolicy, pin: undefined } : agent.modelPolicy;
  return services.router.route({
    agent: { ...agent, modelPolicy },
    mode: services.modes.get(mode ?? agent.mode),
    text,
    conversationId,
    // No engine session outlives its turn yet, so every turn opens a new context.
    ...(conversationId && { boundary: true, previous: modelStance(services.runs.list(agentId, 50)) }),
  });
};
