import { threadOf } from '../../../common/threads.ts';
import type { Prompt } from '../../prompts/sections/prompt.ts';
import type { Services } from '../../services.ts';
import { hearersText } from '../answer/words-place.ts';
import type { Turn } from '../run/turn.ts';

/** The system prompt of an attempt on the turn's route. `direct` names the tools that a kept session began with. */
export function attemptPrompt(services: Services, turn: Turn, direct?: readonly string[]): Prompt {
  const { work, route } = turn;
  const { agent, split } = work;
  const mode = services.modes.get(agent.mode);
  // A part works for the chat and the task of its origin.
  const conversationId = work.conversationId ?? split?.parentConversationId;
  const taskId = work.taskId ?? split?.parentTaskId;
  const hearers = split ? undefined : hearersText(services, turn);
  return services.context.prompt({
    agent,
    mode,
    route,
    conversationId,
    taskId,
    thread: threadOf(work),
    direct,
    hearers,
  });
}
