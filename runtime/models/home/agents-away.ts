import { agentIdsOf } from '../../../common/chats/members.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { Services } from '../../services.ts';
import { hasAsked, type Reach } from '../../visibility/whom-it-reaches.ts';
import { isHomeTurn, pickedHome } from '../../visibility/words-nearby.ts';
import { modelsAway } from '../routing/policy/bond.ts';
import { worksAtHome } from './home-chats.ts';

/**
 * Whom an agent at home hands work or words to that may take them to a model elsewhere. Whoever asked gets an answer, and what a
 * model was picked for is read at home alone.
 */
export function agentsAway(
  services: Parameters<typeof hasAsked>[0] & Pick<Services, 'agents' | 'kv' | 'settings' | 'accounts' | 'catalog'>,
  { agentId, runId }: { agentId: string; runId: string },
  { people = [], chats = [] }: Reach,
): Agent[] {
  const run = services.runs.get(runId);
  if (!isHomeTurn(run) || pickedHome(run) || !modelsAway(services)) return [];
  const inChats = chats
    .filter((id) => !hasAsked(services, runId, id))
    .flatMap((id) => agentIdsOf(services.chats.members(id)));
  const others = [...new Set([...people, ...inChats])].flatMap((id) =>
    id === agentId ? [] : (services.agents.get(id) ?? []),
  );
  return others.filter((other) => !worksAtHome(services, other));
}
