import type { Services } from '../../services.ts';
import { hasColleagues } from '../../turns/answer/answer-rule.ts';
import { wordsStayNearby } from './nearby-words.ts';

/** What the agents of a call are doing, one line for each. */
export interface WorkLines {
  line(agentId: string, name: string): string | undefined;
}

/**
 * Whether the call's voices may know what an agent works on: colleagues hear the call, and not what the agents do for
 * others. `isNearby`: the call's words stay in the person's network.
 */
export function mayTellWork(services: Services, chatId: string, isNearby = false): (agentId: string) => boolean {
  const isShared = hasColleagues(services, chatId);
  return (agentId) => !isShared && (isNearby || !wordsStayNearby(services, agentId));
}

/** As the voices of the chat may tell it. */
export function workLinesFor(services: Services, chatId: string, digest: WorkLines, isNearby = false): WorkLines {
  const mayTell = mayTellWork(services, chatId, isNearby);
  return {
    line(agentId, name) {
      const line = digest.line(agentId, name);
      return line && (mayTell(agentId) ? line : `${name}: working`);
    },
  };
}
