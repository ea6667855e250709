import { OstrelError } from '../../../common/errors.ts';
import { worksForOwnerPersonally } from '../../org/agents/personal-agents.ts';
import { createFaceTask } from '../../prompts/onboarding/face-task.ts';
import { chatCallerOf } from '../callers/chat-caller.ts';
import type { Handler } from '../registrar.ts';

export const newPortrait: Handler<'agents.newPortrait'> = (params, context) => {
  const { services } = context;
  const caller = chatCallerOf(context);
  const agent = services.org.require(caller.real(params.id));
  if (caller.person && worksForOwnerPersonally(services, caller.id, agent)) {
    throw new OstrelError('forbidden', 'This agent works for the owner personally – its look stays as he set it.', {
      details: { agentId: agent.id },
    });
  }
  const taskId = createFaceTask(services, agent, { again: services.clock.now() });
  if (taskId) return { taskId };
  throw new OstrelError(
    'unavailable',
    `${agent.name} cannot make a portrait here: it is archived or works on another PC. Ask on that PC.`,
  );
};
