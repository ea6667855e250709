import { humanId } from '../../../common/ids.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { Person } from '../../../common/records/person.ts';
import { presentTexts } from '../../../common/text/present-texts.ts';

export interface PersonNode<Entry> extends PeopleTree<Entry> {
  person: Person;
}

interface PeopleTree<Entry> {
  people: PersonNode<Entry>[];
  agents: Entry[];
}

/** People under their managers, each with their agents. The owner's agents, and people in a circle, stand at the top. */
export function peopleTree<Entry extends { managerId?: string }>(
  people: readonly Person[],
  agents: readonly Entry[],
): PeopleTree<Entry> {
  const ownerId = people.find(({ owner }) => owner)?.id ?? humanId;
  const rank = ({ id, status }: Person) => (id === ownerId ? 0 : status === 'revoked' ? 2 : 1);
  const sorted = people.toSorted((a, b) => rank(a) - rank(b) || a.name.localeCompare(b.name));
  const nodes = new Map(
    sorted.map((person): [string, PersonNode<Entry>] => [person.id, { person, people: [], agents: [] }]),
  );
  const top: PeopleTree<Entry> = { people: [], agents: [] };
  const managerOf = ({ managerId = '' }: { managerId?: string }) => nodes.get(managerId);

  function managesItself(person: Person): boolean {
    const seen = new Set<Person>();
    for (let up = managerOf(person)?.person; up && !seen.has(up); up = managerOf(up)?.person) seen.add(up);
    return seen.has(person);
  }

  for (const node of nodes.values()) ((!managesItself(node.person) && managerOf(node.person)) || top).people.push(node);
  for (const agent of agents) ((agent.managerId !== ownerId && managerOf(agent)) || top).agents.push(agent);
  return top;
}

/** Whom a person can report to. */
export function managerOptions(personId: string | undefined, people: readonly Person[], agents: readonly Agent[]) {
  const named = (...texts: string[]) => presentTexts(texts).join(' · ');
  return [
    { value: '', label: 'Nobody (top of the organisation)' },
    ...people
      .filter(({ id, status }) => id !== personId && status !== 'revoked')
      .map(({ id, name, title }) => ({ value: id, label: named(name, title) })),
    ...agents
      .filter(({ archivedAt }) => archivedAt === undefined)
      .map(({ id, name, role }) => ({ value: id, label: `${named(name, role)} (agent)` })),
  ];
}
