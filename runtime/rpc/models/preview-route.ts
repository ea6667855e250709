import { mainThread } from '../../../common/threads.ts';
import { agentStanding } from '../../turns/route/agent-standing.ts';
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
    ...(conversationId && agentStanding(services, agentId, { thread: mainThread })),
  });
};
