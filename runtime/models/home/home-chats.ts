import { agentIdsOf } from '../../../common/chats/members.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { Task } from '../../../common/records/task.ts';
import type { Services } from '../../services.ts';
import { chatModelHintFor } from '../chat-model-choice.ts';
import { mayStandIn, ownBond, staysNearbyOn } from '../routing/policy/bond.ts';

export type WorkTest = (
  work: Pick<Task, 'assigneeKind' | 'assigneeId'> & Partial<Pick<Task, 'createdBy' | 'ledger'>>,
) => boolean;

type Needs = Pick<Services, 'agents' | 'kv' | 'settings' | 'accounts' | 'catalog'>;

/** What the agent's work is told stays on this PC, in its network or on the person's own servers. */
export function worksAtHome(services: Needs, agent: Pick<Agent, 'id' | 'modelPolicy'> | undefined): boolean {
  const bond = agent && ownBond(services, agent);
  return bond !== undefined && !mayStandIn(services.kv, agent?.id ?? '', bond);
}

/** No agent of the chat takes what is said there to a model elsewhere. */
export function isHomeChat(services: Needs & Pick<Services, 'chats'>, chatId: string): boolean {
  const settings = services.chats.get(chatId)?.settings ?? {};
  const agentIds = agentIdsOf(services.chats.members(chatId));
  const isHere = (id: string) => {
    const { modelId } = chatModelHintFor(settings, id) ?? {};
    return modelId === undefined ? worksAtHome(services, services.agents.get(id)) : staysNearbyOn(services, modelId);
  };
  return agentIds.length > 0 && agentIds.every(isHere);
}

/**
 * Tells helper models, which read for no turn, the work that was told at home, whose titles are for no model elsewhere. Nobody's
 * is the words of whoever made it. For one pass over many.
 */
export function homeWork(services: Needs): WorkTest {
  const known = new Map<string, boolean>();
  return ({ assigneeKind, assigneeId, createdBy, ledger }) => {
    if (ledger?.toldAtHome) return true;
    const id = (assigneeKind === 'agent' ? assigneeId : createdBy) ?? '';
    const isHome = known.get(id) ?? worksAtHome(services, services.agents.get(id));
    known.set(id, isHome);
    return isHome;
  };
}
