import { attempt } from '../../../common/attempt.ts';
import type { Agent } from '../../../common/records/agent.ts';
import { compareText } from '../../../common/text/compare-text.ts';
import { languageName } from '../../../common/text/language-name.ts';
import { personName } from '../../org/member-names.ts';
import type { Services } from '../../services.ts';

const maxReports = 15;

export type PromptValues = ReturnType<typeof promptValues>;

/** The values that an agent's prompt texts are rendered with; one that is unknown or unreadable is empty. */
export function promptValues(services: Services, agent: Agent) {
  const profile = attempt(() => services.settings.get().profile);
  const name = profile?.name.trim();
  return {
    agent_name: agent.name,
    agent_role: agent.role.trim(),
    team: agent.team?.trim() ?? '',
    space: attempt(() => agent.spaceId && services.agents.spaces.get(agent.spaceId)?.name) ?? '',
    manager_name: attempt(() => managerName(services, agent)) ?? '',
    reports: attempt(() => reportNames(services, agent)) ?? '',
    user_given: name ? 'yes' : '',
    user_name: personName(services),
    user_label: name || 'CEO',
    ceos: attempt(() => otherCeos(services)) ?? '',
    company: profile?.company.trim() ?? '',
    language: languageName(profile?.language),
    timezone: profile?.timezone.trim() ?? '',
  };
}

/** Empty for an agent that reports to the owner. */
function managerName({ people, agents }: Services, { managerId }: Agent): string {
  if (!managerId) return '';
  const person = people.get(managerId);
  if (person?.owner) return '';
  if (person) {
    return withNote(`${person.name} (${person.role === 'ceo' ? 'CEO' : 'colleague'}, ${person.id})`, person.title);
  }
  const manager = agents.get(managerId);
  return manager ? withNote(manager.name, manager.role) : '';
}

function reportNames({ agents }: Services, agent: Agent): string {
  const reports = agents.reportsOf(agent.id).sort((a, b) => a.name.localeCompare(b.name) || compareText(a.id, b.id));
  const named = reports.slice(0, maxReports).map(({ name, role }) => withNote(name, role));
  return named.join(', ') + (reports.length > maxReports ? ` and ${reports.length - maxReports} more` : '');
}

function otherCeos({ people }: Services): string {
  return people
    .list()
    .filter(
      ({ owner, fromEmployer, role, status }) => !owner && !fromEmployer && role === 'ceo' && status !== 'revoked',
    )
    .map(({ name, id }) => `${name} (${id})`)
    .join(', ');
}

function withNote(name: string, note: string): string {
  return note.trim() ? `${name} (${note.trim()})` : name;
}
