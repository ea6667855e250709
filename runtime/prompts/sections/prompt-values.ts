import { attempt } from '../../../common/attempt.ts';
import type { Agent } from '../../../common/records/agent.ts';
import { compareText } from '../../../common/text/compare-text.ts';
import { answerLanguage } from '../../org/agent-texts/answer-language.ts';
import type { Services } from '../../services.ts';
import { peopleFor, spacesFor } from '../../visibility/company-lists.ts';
import { personName } from '../../visibility/member-names.ts';
import { holdsCompany } from '../../visibility/partner.ts';
import type { Reader } from '../../visibility/readers.ts';

const maxReports = 15;

export type PromptValues = ReturnType<typeof promptValues>;

/** The values that an agent's prompt texts are rendered with; one that is unknown, unreadable or hidden is empty. */
export function promptValues(services: Services, agent: Agent, reader: Reader) {
  const profile = attempt(() => services.settings.get().profile);
  const name = profile?.name.trim();
  const language = answerLanguage(services);
  return {
    agent_name: agent.name,
    agent_role: agent.role.trim(),
    team: agent.team?.trim() ?? '',
    space: attempt(() => spacesFor(services, reader).find(({ id }) => id === agent.spaceId)?.name) ?? '',
    manager_name: attempt(() => managerName(services, agent, reader)) ?? '',
    reports: attempt(() => reportNames(services, agent, reader)) ?? '',
    user_given: name ? 'yes' : '',
    employed: services.pcs.hasEmployer() ? 'yes' : '',
    user_name: personName(services),
    user_label: name || 'CEO',
    ceos: attempt(() => otherCeos(services, reader)) ?? '',
    company: profile?.company.trim() ?? '',
    language: language.usual,
    their_language: language.inWriting,
    timezone: profile?.timezone.trim() ?? '',
  };
}

/** Empty for an agent that reports to the owner. */
function managerName({ people, agents }: Services, { managerId }: Agent, reader: Reader): string {
  if (!managerId) return '';
  const person = people.get(managerId);
  if (person?.owner) return '';
  if (person) {
    return withNote(`${person.name} (${person.role === 'ceo' ? 'CEO' : 'colleague'}, ${person.id})`, person.title);
  }
  const manager = agents.get(managerId);
  if (!manager) return '';
  return reader.seesAgent(manager) ? withNote(manager.name, manager.role) : 'another agent';
}

function reportNames({ agents }: Services, agent: Agent, reader: Reader): string {
  const reports = agents
    .reportsOf(agent.id)
    .filter((report) => reader.seesAgent(report))
    .sort((a, b) => a.name.localeCompare(b.name) || compareText(a.id, b.id));
  const named = reports.slice(0, maxReports).map(({ name, role }) => withNote(name, role));
  return named.join(', ') + (reports.length > maxReports ? ` and ${reports.length - maxReports} more` : '');
}

/** What other CEOs say counts as a colleague's words do, until a PC of theirs holds the company. */
function otherCeos(services: Services, reader: Reader): string {
  return peopleFor(services, reader)
    .filter(({ id, owner, fromEmployer }) => !owner && !fromEmployer && holdsCompany(services, id))
    .map(({ name, id }) => `${name} (${id})`)
    .join(', ');
}

function withNote(name: string, note: string): string {
  return note.trim() ? `${name} (${note.trim()})` : name;
}
