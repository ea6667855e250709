import type { Prompt } from '../../prompts/sections/prompt.ts';
import type { Services } from '../../services.ts';
import { colleaguesBehind } from '../../visibility/colleague-turn.ts';
import type { Turn } from '../run/turn.ts';

/** The system prompt of an attempt on the turn's route. `direct` names the tools that a kept session began with. */
export function attemptPrompt(
  services: Services,
  { runId, thread, work, route }: Turn,
  direct?: readonly string[],
): Prompt {
  const { agent, split } = work;
  const mode = services.modes.get(agent.mode);
  // A part works for the chat and the task of its origin.
  const conversationId = work.conversationId ?? split?.parentConversationId;
  const taskId = work.taskId ?? split?.parentTaskId;
  const forColleagues = colleaguesBehind(services, runId).length > 0;
  return services.context.prompt({ agent, mode, route, conversationId, taskId, thread, forColleagues, direct });
}
