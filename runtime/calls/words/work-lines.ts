import type { LiveActivity } from '../../../common/records/activity.ts';
import type { Services } from '../../services.ts';
import { workEverywhere } from '../../turns/agent-activity.ts';
import { hasColleagues } from '../../turns/answer/answer-rule.ts';
import { wordsStayNearby } from './nearby-words.ts';

/** What the agents of a call are doing, one line for each. */
export interface WorkLines {
  line(agentId: string, name: string): string | undefined;
}

/** The turns that agents work on, on any PC: their own before the parts of split work, and those here before others. */
export function turnsAtWork(services: Pick<Services, 'bus' | 'turns'>): LiveActivity[] {
  const rank = ({ split, deviceId }: LiveActivity) => (split ? 2 : 0) + (deviceId === undefined ? 0 : 1);
  return workEverywhere(services)
    .filter(({ background }) => !background)
    .sort((a, b) => rank(a) - rank(b));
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
