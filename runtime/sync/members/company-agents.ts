import { OstrelError } from '../../../common/errors.ts';
import type { Services } from '../../services.ts';

type Needs = Pick<Services, 'kv' | 'org' | 'pcs'>;

/** On a member's PC: an agent of the company, which works on another PC. */
export function worksForCompany({ kv, pcs }: Needs, agentId: string): boolean {
  return kv.has('sync.origin', `agents/${agentId}`) && pcs.agentElsewhere(agentId) !== undefined;
}

/** What was changed here alone would never reach it. */
export function refuseOnCompanyAgent(services: Needs, agentId: string): void {
  if (!worksForCompany(services, agentId)) return;
  const { name } = services.org.require(agentId);
  const text = `${name} belongs to the company you work for. It is changed there, not on this PC alone.`;
  throw new OstrelError('forbidden', text, { details: { agentId } });
}
