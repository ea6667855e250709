import { OstrelError } from '../../common/errors.ts';
import type { Agent } from '../../common/records/agent.ts';
import type { Services } from '../services.ts';

type Needs = Pick<Services, 'agents' | 'pcs'>;

/** On a member's PC: an agent of the company, which works on another PC. */
export function worksForCompany({ agents, pcs }: Needs, agentId: string): boolean {
  return agents.get(agentId)?.ofCompany === true && pcs.agentElsewhere(agentId) !== undefined;
}

/** What was changed here alone would never reach it. */
export function refuseOnCompanyAgent(services: Needs, agentId: string): void {
  if (worksForCompany(services, agentId)) throw companysAgentError(services.agents.require(agentId));
}

export function companysAgentError({ id, name }: Agent): OstrelError {
  const text = `${name} belongs to the company you work for. It is changed there, not on this PC alone.`;
  return new OstrelError('forbidden', text, { details: { agentId: id } });
}
