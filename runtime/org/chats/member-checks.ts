import { OstrelError, throwNotFound } from '../../../common/errors.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { Services } from '../../services.ts';
import { isActivePerson } from '../people/people-store.ts';

export function requireAgent(services: Services, agentId: string): Agent {
  return services.org.get(agentId) ?? throwNotFound('Agent', { agentId });
}

export function requireActivePerson(services: Services, personId: string): void {
  if (isActivePerson(services.db, personId)) return;
  throw new OstrelError('not_found', 'This person is no longer in the organisation.', { details: { personId } });
}
