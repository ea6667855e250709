import { OstrelError } from '../../../common/errors.ts';
import type { Services } from '../../services.ts';

/** On a member's PC: an agent of the company works elsewhere, and what was changed here alone would never reach it. */
export function refuseOnCompanyAgent({ kv, org, pcs }: Pick<Services, 'kv' | 'org' | 'pcs'>, agentId: string): void {
  if (!kv.has('sync.origin', `agents/${agentId}`) || !pcs.agentElsewhere(agentId)) return;
  const text = `${org.require(agentId).name} belongs to the company you work for. It is changed there, not on this PC alone.`;
  throw new OstrelError('forbidden', text, { details: { agentId } });
}
