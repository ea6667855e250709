import type { Services } from '../../services.ts';
import { hasColleagues } from '../../turns/answer/answer-rule.ts';

/** What the agents of a call are doing, one line for each. */
export interface WorkLines {
  line(agentId: string, name: string): string | undefined;
}

/** As the voices of the chat may tell it. Colleagues hear the call, and not what the agents do for others. */
export function workLinesFor(services: Pick<Services, 'chats'>, chatId: string, digest: WorkLines): WorkLines {
  if (!hasColleagues(services, chatId)) return digest;
  return { line: (agentId, name) => digest.line(agentId, name) && `${name}: working` };
}
