// Whom the work router may choose, and how each is described to the model.
import { agentRole } from '../../../../common/org/agent-role.ts';
import { isAgentPaused } from '../../../../common/org/is-agent-paused.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import type { Person } from '../../../../common/records/person.ts';
import { brief, cutText, firstChars } from '../../../../common/text/cut-text.ts';
import { joined } from '../../../../common/text/wording.ts';
import { guarded } from '../../../../machine/log/log.ts';
import { offlineHomePc } from '../../../devices/offline-home-pc.ts';
import type { WorkTest } from '../../../models/home/home-chats.ts';
import { besideName } from '../../../org/agent-texts/told-of-agents.ts';
import type { Services } from '../../../services.ts';
import { workingAgents } from '../../../turns/agent-activity.ts';
import { namedChatTitles, openWorkCounts, openWorkTitles } from '../../store/work-queries.ts';
import { mayGive } from '../giving/give-rights.ts';

export interface RouterTarget {
  id: string;
  kind: 'agent' | 'human';
  /** What the model picks; no two are alike. */
  label: string;
}

const maxLabel = 78;
const roleWords = { manager: 'lead of an area', assistant: 'assistant', worker: 'specialist' };

/** The agents, then the colleagues, that the giver may give to. A team name leaves only that team's agents. */
export function routerTargets(services: Services, giverId: string, team?: string): RouterTarget[] {
  const plain = (name = '') => name.trim().toLowerCase();
  const agents = services.agents
    .list()
    .filter((agent) => !isAgentPaused(agent) && (!team || plain(agent.team) === plain(team)));
  const people = team ? [] : services.people.list().filter(({ owner }) => !owner);
  const targets = [...agents.map(agentTarget), ...people.map(personTarget)];
  return withDistinctLabels(targets.filter((target) => target.id !== giverId && mayGive(services, giverId, target)));
}

/** Gives the function that describes a target in a few lines. What cannot be read is left out. */
export function targetDescriber(
  services: Services,
  personalManagerId: string | undefined,
  isLeftOut: WorkTest,
): (target: RouterTarget) => string[] {
  const counts = openWorkCounts(services.db);
  const agents = services.agents.list();
  const optional = (label: string, read: () => string) => {
    const text = guarded(services.log, 'router: part of a description unreadable', read);
    return text ? [`${label}: ${text}`] : [];
  };
  const listed = (titles: string[]) => titles.map((title) => cutText(title, 70)).join('; ');

  return ({ id }) => {
    const open = `${counts.get(id) ?? 0} open`;
    // The titles of what agents at home work on, and talk about, are for no model elsewhere.
    const isClosed = isLeftOut({ assigneeKind: 'agent', assigneeId: id });
    const work = isClosed ? [] : optional('Open work', () => listed(openWorkTitles(services.db, id)));
    const agent = agents.find((candidate) => candidate.id === id);
    if (!agent) return [`person · ${services.people.repo.get(id)?.title || 'colleague'} · ${open}`, ...work];
    const kind =
      id === personalManagerId
        ? 'personal manager – gets what spans areas or is unclear'
        : roleWords[agentRole(agent, agents)];
    return [
      agentHeadline(services, agent, kind, open),
      ...optional('Role', () => roleSection(services.agents.instructions(id, 'owner'))),
      ...work,
      ...(isClosed ? [] : optional('Chats', () => listed(namedChatTitles(services.db, id)))),
    ];
  };
}

export function nameWithRole(agent: Agent): string {
  return joined(' – ', [agent.name, besideName(agent)]);
}

function agentTarget(agent: Agent): RouterTarget {
  return { id: agent.id, kind: 'agent', label: cutText(nameWithRole(agent), maxLabel) };
}

function personTarget({ id, name, title }: Person): RouterTarget {
  return { id, kind: 'human', label: cutText(title ? `${name} – ${title} (person)` : `${name} – person`, maxLabel) };
}

function withDistinctLabels(targets: RouterTarget[]): RouterTarget[] {
  const labels = targets.map(({ label }) => label.toLowerCase());
  return targets.map((target) => {
    const label = target.label.toLowerCase();
    const shared = labels.indexOf(label) !== labels.lastIndexOf(label);
    return shared ? { ...target, label: `${firstChars(target.label, 70)} [${target.id.slice(-5)}]` } : target;
  });
}

function agentHeadline(services: Services, { id, managerId, team }: Agent, kind: string, open: string): string {
  const manager = (managerId && services.agents.get(managerId)?.name) || 'the person';
  const busy = workingAgents(services).has(id);
  const offline = offlineHomePc(services, id);
  const parts = [
    `agent · ${kind} · reports to ${manager}`,
    team && `team ${team}`,
    open,
    busy ? 'busy right now' : 'free',
    offline && `on ${cutText(offline.name, 60)} (offline – its work waits)`,
  ];
  return parts.filter(Boolean).join(' · ');
}

function roleSection(instructions: string): string {
  const [, after = ''] = instructions.split(/^## My role[ \t\r]*$/m);
  const [section = ''] = after.split(/^##? /m);
  return brief(section, 450);
}
