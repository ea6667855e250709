import { OstrelError } from '../../../common/errors.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { Services } from '../../server/services.ts';
import { isActivePerson } from '../people/people-store.ts';

export function requireAgent(s: Services, agentId: string): Agent {
  const agent = s.org.get(agentId);
  if (!agent) throw new OstrelError('not_found', 'Agent not found.', { details: { agentId } });
  return agent;
}

export function requireActivePerson(s: Services, personId: string): void {
  if (isActivePerson(s.db, personId)) return;
  throw new OstrelError('not_found', 'This person is no longer in the organisation.', { details: { personId } });
}
