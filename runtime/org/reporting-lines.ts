// People report to agents and agents to people, so every check here walks across both.
import { OstrelError, throwNotFound } from '../../common/errors.ts';
import { humanId, isHumanId, isPersonId } from '../../common/ids.ts';
import { chainReaches } from '../../common/org/chain-reaches.ts';
import type { Services } from '../services.ts';
import { isActivePerson, personManagerId } from '../storage/people-store.ts';
import { isLiveAgentId } from '../visibility/member-ids.ts';
import { requireActivePerson } from './chats/member-checks.ts';

/** Whether `memberId` is `targetId` or stands anywhere below it. */
export function lineReaches(
  { db, agents }: Pick<Services, 'db' | 'agents'>,
  memberId: string,
  targetId: string,
): boolean {
  return chainReaches(
    (id) => (isHumanId(id) ? personManagerId(db, id) : agents.get(id)?.managerId),
    memberId,
    targetId,
  );
}

/** The owner, a person who has access, or an agent that is not archived. */
export function canHaveReports(services: Services, id: string): boolean {
  if (isHumanId(id)) return !isPersonId(id) || isActivePerson(services.db, id);
  return isLiveAgentId(services, id);
}

/** The check of an agent's new manager. */
export function checkManager(services: Services, agentId: string, managerId: string): string {
  if (isPersonId(managerId)) requireActivePerson(services, managerId);
  else if (!isHumanId(managerId)) services.agents.requireActive(managerId);
  if (lineReaches(services, managerId, agentId)) {
    throw new OstrelError('bad_request', 'An agent cannot report to itself or to one of its reports.');
  }
  return managerId;
}

/** The check of a person's new manager. */
export function checkReportsTo(services: Services, personId: string, managerId: string): string {
  if (personId === humanId) throw new OstrelError('bad_request', 'The owner is at the top of the organisation.');
  if (managerId === personId) throw new OstrelError('bad_request', 'A person cannot report to themselves.');
  if (isPersonId(managerId)) requireActivePerson(services, managerId);
  else if (!canHaveReports(services, managerId)) throwNotFound('Agent', { agentId: managerId });
  if (lineReaches(services, managerId, personId)) {
    throw new OstrelError('bad_request', 'A person cannot report to one of their reports.');
  }
  return managerId;
}
