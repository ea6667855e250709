import { dropUndefined } from '../../../common/columns.ts';
import { avatarAfterRename } from '../../../common/org/avatars.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { Services } from '../../services.ts';
import { canHaveReports, lineReaches } from '../reporting-lines.ts';

/** The records that change when an agent leaves: its reports, its successor, and last the agent itself. */
export function recordsAfterArchiving(services: Services, agent: Agent, reports: Agent[], successor?: Agent): Agent[] {
  const updatedAt = services.clock.now();
  const managerId = successor?.id ?? agent.managerId;
  const moved = reports.filter(({ id }) => id !== successor?.id).map((report) => ({ ...report, managerId, updatedAt }));
  const archived: Agent = { ...agent, managerId, archivedAt: updatedAt, updatedAt };
  if (!successor) return [...moved, archived];

  // One who stands above the agent, be it by way of a person, would come to report to itself.
  if (lineReaches(services, agent.id, successor.id)) return [...moved, successor, archived];
  const { role, mode, spaceId, team } = agent;
  return [...moved, { ...successor, role, mode, managerId: agent.managerId, spaceId, team, updatedAt }, archived];
}

/** The agent active again, less whatever went away or was taken meanwhile: its manager, its space, its name. */
export function restoredAgent(services: Services, agent: Agent): Agent {
  const { agents, clock } = services;
  const { managerId, spaceId } = agent;
  const name = agents.freeName(agent.name);
  const space = spaceId ? agents.spaces.get(spaceId) : undefined;
  return dropUndefined<Agent>({
    ...agent,
    name,
    avatar: name === agent.name ? agent.avatar : avatarAfterRename(agent, name),
    managerId: managerId && canHaveReports(services, managerId) ? managerId : undefined,
    spaceId: space?.archivedAt === undefined ? space?.id : undefined,
    updatedAt: clock.now(),
    archivedAt: undefined,
  });
}

/** Those of an agent's former reports that have stayed where its leaving put them. */
export function returningReports(services: Services, agent: Agent, formerIds: string[]): Agent[] {
  const { agents } = services;
  const standIn = standInOf(services, agent);
  return formerIds.flatMap((id) => {
    const report = agents.get(id);
    if (!report || report.archivedAt !== undefined || report.managerId !== standIn) return [];
    return lineReaches(services, agent.id, id) ? [] : report;
  });
}

/** Whoever leaves is stood in for by the manager, who may have left since. */
function standInOf({ agents }: Services, agent: Agent): string | undefined {
  const seen = new Set([agent.id]);
  let id = agent.managerId;
  for (let manager = id && agents.get(id); manager; manager = id && agents.get(id)) {
    if (manager.archivedAt === undefined || seen.has(manager.id)) break;
    seen.add(manager.id);
    id = manager.managerId;
  }
  return id;
}
