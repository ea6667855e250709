import { agentIdsOf } from '../../../common/chats/members.ts';
import { nearbyWhere, type WordsBound } from '../../models/helper-calls/bound-words.ts';
import { isHomeChat, worksAtHome } from '../../models/home/home-chats.ts';
import { besideTurns, isToldAtHome } from '../../models/home/home-notes.ts';
import { helperAgent } from '../../models/routing/helper/helper-agent.ts';
import type { Services } from '../../services.ts';
import { linesShowing } from '../clean-up/file-uses.ts';
import type { HearingOptions } from './hearing-job.ts';

const linesLookedAt = 100;

/** Where what a recording says may go: no further than the agents do whom it was given to, in any chat or task. */
export function boundRecording(
  services: Services,
  fileId: string,
  { chatId, agentId, elsewhere }: Pick<HearingOptions, 'chatId' | 'agentId' | 'elsewhere'>,
): WordsBound {
  if (elsewhere) return nearbyWhere(false);
  const { db, chats, tasks, agents } = services;
  const shown = linesShowing(db, fileId, linesLookedAt).map(({ conversationId }) => conversationId);
  // What people tell each other goes where the company's work goes.
  const isWithAgents = (id: string) => agentIdsOf(chats.members(id)).length > 0;
  const places = [...new Set([chatId ?? '', ...shown])].filter((id) => id && chats.get(id) && isWithAgents(id));
  const workers = tasks.repo.workersWithFile(fileId);
  const isNobodys = places.length + workers.length === 0 && !agentId;
  return nearbyWhere(
    places.some((id) => isHomeChat(services, id)) ||
      workers.some((id) => worksAtHome(services, agents.get(id))) ||
      (agentId !== undefined && isToldAtHome(services, besideTurns(agentId))) ||
      (isNobodys && worksAtHome(services, helperAgent)),
  );
}
