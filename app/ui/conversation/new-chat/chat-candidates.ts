import { humanId } from '../../../../common/ids.ts';
import { activeAgentList, peopleList } from '../../data/organisation.ts';

export interface ChatCandidate {
  id: string;
  name: string;
  line: string;
  isAgent: boolean;
}

/** The agents and colleagues that a chat can be with, by name. */
export function chatCandidates(search: string): ChatCandidate[] {
  const query = search.trim().toLowerCase();
  const found = (...texts: (string | undefined)[]) => texts.join(' ').toLowerCase().includes(query);
  const agents = activeAgentList.value
    .filter(({ name, role, team }) => found(name, role, team))
    .map(({ id, name, role }) => ({ id, name, line: role, isAgent: true }));
  const people = peopleList.value
    .filter(({ id, status, name, title }) => id !== humanId && status === 'active' && found(name, title))
    .map(({ id, name, title }) => ({ id, name, line: title || 'Person', isAgent: false }));
  return [...agents, ...people].sort((a, b) => a.name.localeCompare(b.name));
}
