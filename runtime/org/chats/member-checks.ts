import { OstrelError, throwNotFound } from '../../../common/errors.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { Services } from '../../server/services.ts';
import { isActivePerson } from '../people/people-store.ts';

export function requireAgent(s: Services, agentId: string): Agent {
  return s.org.get(agentId) ?? throwNotFound('Agent', { agentId });
}

export function requireActivePerson(s: Services, personId: string): void {
  if (isActivePerson(s.db, personId)) return;
  throw new OstrelError('not_found', 'This person is no longer in the organisation.', { details: { personId } });
}
