import type { Agent } from '../../../common/records/agent.ts';
import type { Services } from '../../services.ts';

/** The agents that run on a PC. */
export function agentsOn({ agents, pcs }: Pick<Services, 'agents' | 'pcs'>, deviceId: string): string[] {
  const here = pcs.self()?.id;
  return agents.list().flatMap(({ id, name }) => ((pcs.agentElsewhere(id) ?? here) === deviceId ? name : []));
}

/** On which of the person's own PCs each agent is at home: on all of them, unless it has some of its own. */
export function agentHomes({ agents, pcs }: Pick<Services, 'agents' | 'pcs'>): { agent: Agent; homes: string[] }[] {
  const all = ownPcs(pcs);
  return agents.list().map((agent) => ({ agent, homes: agent.homes ?? all }));
}

/** Names the agents that stand still while a single PC is off, where there is another that could do. */
export function oneHomeHint(services: Pick<Services, 'agents' | 'pcs'>): string | undefined {
  if (ownPcs(services.pcs).length < 2) return undefined;
  const names = agentHomes(services).flatMap(({ agent, homes }) => (homes.length === 1 ? agent.name : []));
  if (names.length === 0) return undefined;
  const [are, waits] = names.length === 1 ? ['is', 'it waits'] : ['are', 'they wait'];
  return `${names.join(', ')} ${are} at home on one PC only: while it is off, ${waits} – agents.update homes [] puts one at home on all of the person's PCs (or I ask the person).`;
}

function ownPcs(pcs: Services['pcs']): string[] {
  const own = [pcs.self() ?? [], pcs.own()].flat();
  return own.flatMap(({ id, commOnly }) => (commOnly ? [] : id));
}
