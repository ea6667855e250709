import { isManager } from '../../../common/org/agent-role.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { Services } from '../../services.ts';

interface LeadChoice {
  agentIds: readonly string[];
  createdBy: string;
  explicit?: string;
  agents: Services['agents'];
}

/** Who leads a chat: the one asked for, else a manager, else the creator, else the highest in the organisation. */
export function chooseLead({ agentIds, createdBy, explicit, agents }: LeadChoice): string | undefined {
  if (explicit !== undefined && agentIds.includes(explicit)) return explicit;
  if (agentIds.length < 2) return agentIds[0];
  const members = agentIds.flatMap((id) => agents.get(id) ?? []);
  const managesOneHere = (agent: Agent) => members.some(({ managerId }) => managerId === agent.id);
  const manager = members.find(managesOneHere) ?? firstManager(members, agents.list());
  if (manager) return manager.id;
  if (agentIds.includes(createdBy)) return createdBy;
  const depths = new Map(members.map(({ id }) => [id, agents.managers(id).length]));
  return [...depths].sort(([, a], [, b]) => a - b)[0]?.[0] ?? agentIds[0];
}

function firstManager(agents: Agent[], company: Agent[]): Agent | undefined {
  return agents.find((agent) => isManager(agent, company));
}
