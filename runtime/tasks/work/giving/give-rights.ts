import { OstrelError, throwNotFound } from '../../../../common/errors.ts';
import { humanId, isHumanId, isOtherHuman, isPersonId, systemId } from '../../../../common/ids.ts';
import { isRequest } from '../../../../common/records/is-request.ts';
import type { Task } from '../../../../common/records/task.ts';
import { secretFormFields } from '../../../security/form-secrets.ts';
import type { Services } from '../../../services.ts';
import { worksForCompany } from '../../../visibility/company-agents.ts';
import { isLiveAgentId } from '../../../visibility/member-ids.ts';
import { leadsCompany } from '../../../visibility/partner.ts';
import { worksWithAgent } from '../../../visibility/works-with-agent.ts';
import type { WorkTarget } from './work-target.ts';

type Work = Partial<Pick<Task, 'widget' | 'origin'>>;

export function checkGiveRights(services: Services, giverId: string, target: WorkTarget, task: Work = {}): void {
  const refusal = giveRefusal(services, giverId, target, task);
  if (refusal) throw refusal;
}

export function mayGive(services: Services, giverId: string, target: WorkTarget, task: Work = {}): boolean {
  return giveRefusal(services, giverId, target, task) === undefined;
}

export function requireLiveAgent(services: Services, agentId: string | undefined): void {
  if (!isLiveAgentId(services, agentId)) throwNotFound('Agent', { agentId });
}

export function isInvolved(personId: string, { assigneeId, createdBy, assignedBy }: Task): boolean {
  return [assigneeId, createdBy, assignedBy].includes(personId);
}

function giveRefusal(
  services: Services,
  giverId: string,
  { kind, id }: WorkTarget,
  task: Work,
): OstrelError | undefined {
  if (isRequest(task) && !(kind === 'human' && leadsCompany(services, id ?? humanId))) {
    const text = 'This to-do asks for a permission, which only those who lead the company give. It stays where it is.';
    return new OstrelError('forbidden', text, id ? { details: { personId: id } } : undefined);
  }
  if (!id) return undefined;
  if (kind === 'human') return isOtherHuman(id) ? colleagueRefusal(services, giverId, id, task) : undefined;
  if (worksForCompany(services, id)) {
    // The company takes a member's words from their PC, but no work that is for others.
    const text = `${services.agents.require(id).name} works for the company and gets no tasks from this PC. Write to it in a chat.`;
    return new OstrelError('forbidden', text, { details: { agentId: id } });
  }
  const [giver, agent] = [giverId, id].map((one) => services.agents.get(one));
  if (giver && agent && giver.ofCompany !== agent.ofCompany) {
    // They would talk about it, and the company hears what its agents do.
    const text = `${agent.name} and I work for two sides: one for the company, one for the person at this PC alone. I ask that person.`;
    return new OstrelError('forbidden', text, { details: { agentId: id } });
  }
  if (!isPersonId(giverId)) return undefined;
  const colleague = services.people.repo.get(giverId);
  if (colleague?.scopes.assignAgents && worksWithAgent(services, colleague, id)) return undefined;
  return new OstrelError('forbidden', 'You do not give tasks to this agent.', { details: { agentId: id } });
}

function colleagueRefusal(services: Services, giverId: string, personId: string, task: Work): OstrelError | undefined {
  const person = services.people.repo.get(personId);
  const about = { details: { personId } };
  const colleague = person ? undefined : services.people.colleagues().find(({ id }) => id === personId);
  if (colleague) {
    const text = `The company does not have this to-do, so ${colleague.name} cannot get it. Write to ${colleague.name} in a chat.`;
    return new OstrelError('forbidden', text, about);
  }
  if (!person || person.status === 'revoked') {
    return new OstrelError('not_found', 'This person is no longer in the organisation.', about);
  }
  const name = person.name.trim() || 'This person';
  if (!isHumanId(giverId) && giverId !== systemId && !worksWithAgent(services, person, giverId)) {
    return new OstrelError(
      'forbidden',
      `${name} does not work with me (not in the spaces the person gave them).`,
      about,
    );
  }
  if (secretFormFields(task.widget).length === 0) return undefined;
  const message = `A form that asks for a password or key goes to the person who owns the organisation, not to ${name}.`;
  return new OstrelError('forbidden', message, about);
}
