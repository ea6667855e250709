import { threadOf } from '../../../common/threads.ts';
import type { Prompt } from '../../prompts/sections/prompt.ts';
import type { Services } from '../../services.ts';
import type { Turn } from '../run/turn.ts';

/** The system prompt of an attempt on the turn's route. `direct` names the tools that a kept session began with. */
export function attemptPrompt(services: Services, { work, route }: Turn, direct?: readonly string[]): Prompt {
  const { agent, conversationId, taskId } = work;
  const mode = services.modes.get(agent.mode);
  return services.context.prompt({ agent, mode, route, conversationId, taskId, thread: threadOf(work), direct });
}
