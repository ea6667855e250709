import { OstrelError } from '../../../common/errors.ts';
import { readId } from '../../../common/fields/params.ts';
import { worksForOwnerPersonally } from '../../org/agents/personal-agents.ts';
import { createFaceTask } from '../../prompts/onboarding/face-task.ts';
import { switchUnlessSelf } from '../../security/agent-need.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { chatCallerOf } from '../callers/chat-caller.ts';
import { is, takesOnly } from '../schema.ts';

const portraitParams = takesOnly('Asks an agent to make a new portrait of itself.', { id: is.id }, ['id']);

export function addNewPortrait(registry: RpcRegistry): void {
  const rule = { agent: switchUnlessSelf('setup'), person: 'ceo', params: portraitParams } as const;
  registry.add('agents.newPortrait', rule, (params, context) => {
    const { services } = context;
    const caller = chatCallerOf(context);
    const agent = services.org.require(caller.real(readId(params)));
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
  });
}
