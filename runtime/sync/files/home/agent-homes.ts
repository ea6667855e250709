import type { Services } from '../../../services.ts';

/** The other PCs of the person on which the agent is at home. Without a choice of its own, it is at home on all of them. */
export function otherHomePcs({ org, pcs }: Pick<Services, 'org' | 'pcs'>, agentId: string): string[] {
  const [agent, self] = [org.get(agentId), pcs.self()?.id];
  if (!agent || agent.archivedAt !== undefined || !self) return [];
  const others = pcs.own().map(({ id }) => id);
  if (!agent.homes?.length) return others;
  const homes = new Set([agent.deviceId ?? self, ...agent.homes]);
  return homes.has(self) ? others.filter((id) => homes.has(id)) : [];
}
