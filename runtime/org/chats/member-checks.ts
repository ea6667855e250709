import { OstrelError, throwNotFound } from '../../../common/errors.ts';
import { isHumanId } from '../../../common/ids.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { Services } from '../../services.ts';
import { isActivePerson } from '../../storage/people-store.ts';

export function requireAgent(services: Pick<Services, 'agents'>, agentId: string): Agent {
  return services.agents.get(agentId) ?? throwNotFound('Agent', { agentId });
}

/** Why these cannot join a chat. Whoever is archived while in one stays in it. */
export function archivedText({ agents }: Pick<Services, 'agents'>, joining: readonly string[]): string | undefined {
  const gone = joining.map((id) => agents.get(id)).find((agent) => agent?.archivedAt !== undefined);
  return gone && `${gone.name} is archived and would read nothing there. Leave it out, or restore it first.`;
}

export function refuseArchivedAgents(services: Pick<Services, 'agents'>, joining: readonly string[]): void {
  const text = archivedText(services, joining);
  if (text) throw new OstrelError('conflict', text);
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
  // Such as a name.
  if (!isHumanId(personId)) throwNotFound('Person', { personId });
  if (isActivePerson(services.db, personId)) return;
  if (isInCompany(services, personId)) {
    const text = 'What was said in your own chat stays on this PC. Start a new chat with people of the company.';
    throw new OstrelError('forbidden', text, { details: { personId } });
  }
  throw new OstrelError('not_found', 'This person is no longer in the organisation.', { details: { personId } });
}
