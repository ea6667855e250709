import { refuseNotBuilt } from '../not-built.ts';
import type { Services } from '../server/services.ts';

/** Stops the turns and parts that work in a chat, or those of one agent, and gives the agents once they have ended. */
export function stopChatWork(
  _s: Services,
  _chatId: string,
  _agentId: string | undefined,
  _by: string,
): Promise<string[]> {
  return refuseNotBuilt('stopChatWork');
}
