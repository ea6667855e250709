import { OstrelError, throwNotFound } from '../../../common/errors.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { Services } from '../../services.ts';
import { isActivePerson } from '../../storage/people-store.ts';

export function requireAgent(services: Pick<Services, 'agents'>, agentId: string): Agent {
  return services.agents.get(agentId) ?? throwNotFound('Agent', { agentId });
}

/** Also on a member's PC, which has no records of the people of the company. */
export function isInCompany({ db, people }: Pick<Services, 'db' | 'people'>, personId: string): boolean {
  return isActivePerson(db, personId) || people.colleagues().some(({ id }) => id === personId);
}

/** For a chat that begins now. */
export function requireInCompany(services: Services, personId: string): void {
  if (!isInCompany(services, personId)) requireActivePerson(services, personId);
}

export function requireActivePerson(services: Services, personId: string): void {
  if (isActivePerson(services.db, personId)) return;
  if (isInCompany(services, personId)) {
    const text = 'What was said in your own chat stays on this PC. Start a new chat with people of the company.';
    throw new OstrelError('forbidden', text, { details: { personId } });
  }
  throw new OstrelError('not_found', 'This person is no longer in the organisation.', { details: { personId } });
}
