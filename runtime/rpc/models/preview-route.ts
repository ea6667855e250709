import { mainThread } from '../../../common/threads.ts';
import { modelStance } from '../../models/routing/model-stance.ts';
import type { Services } from '../../services.ts';
import { sessionBoundary } from '../../turns/sessions/session-boundary.ts';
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
    ...(conversationId && whereItStands(services, agentId)),
  });
};

/** As the agent's next turn would tell the router. */
function whereItStands(services: Services, agentId: string) {
  const { at, on } = sessionBoundary(services, agentId, mainThread);
  return { boundary: at, previous: modelStance(services.runs.list(agentId, 50), undefined, { on }) };
}
