import type { Services } from '../../services.ts';

/** The person's other PCs on which the agent works too: on all of them, unless it has some of its own. */
export function otherHomes({ org, pcs }: Pick<Services, 'org' | 'pcs'>, agentId: string): string[] {
  const [agent, self] = [org.get(agentId), pcs.self()];
  if (!agent || agent.archivedAt !== undefined || !self) return [];
  const runsOn = agent.deviceId ?? self.id;
  const isAt = (id: string, commOnly?: boolean) => runsOn === id || (!commOnly && (agent.homes?.includes(id) ?? true));
  return isAt(self.id, self.commOnly) ? pcs.own().flatMap(({ id, commOnly }) => (isAt(id, commOnly) ? id : [])) : [];
}
