// No two people of a company go by one name, nor do a person and an agent: others would take their words for those of the
// other one.
import { calledBy } from '../../../common/chats/mentions.ts';
import { OstrelError } from '../../../common/errors.ts';
import { humanId, isPersonId, systemId } from '../../../common/ids.ts';
import type { Person } from '../../../common/records/person.ts';
import { parseStamp } from '../../../common/stamps.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { nameKey } from '../../../common/text/name-text.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { cameFromElsewhere } from '../../storage/arrived.ts';
import type { PeopleStore } from '../../storage/people-store.ts';
import { PartTimes, timeOf } from '../../sync/parts/part-times.ts';
import { ownAgents } from '../agents/own-agents.ts';
import { nameMax, rejectField } from '../fields/field-checks.ts';

type Named = Pick<Person, 'id' | 'name'>;

/** By which everybody calls the owner, all of them or the app. */
const reserved = ['CEO', 'Human', 'You', 'Person', 'Team', 'System', 'Tamsel'].map((name) => ({ id: humanId, name }));

/** The names that are no agent's. Whoever has left still goes by theirs, over their old lines. */
export function peoplesNames({ people }: Pick<Services, 'people'>): Named[] {
  const owner = { id: humanId, name: people.ownerName() };
  return [owner, ...reserved, ...people.repo.list().filter((person) => !person.owner)];
}

function namesakesOf(services: Pick<Services, 'agents' | 'people'>, { id, name }: Named): Named[] {
  const key = nameKey(name);
  const agents = services.agents
    .list()
    .flatMap((agent) => calledBy(agent).map((called) => ({ id: agent.id, name: called })));
  const others = [...peoplesNames(services), ...agents].filter((other) => other.id !== id);
  return others.filter((other) => nameKey(other.name) === key);
}

/** The name itself, or "Ann 2" while there is an Ann. */
export function freePersonName(services: Pick<Services, 'agents' | 'people'>, person: Named): string {
  let name = person.name;
  for (let number = 2; namesakesOf(services, { ...person, name }).length > 0; number++) {
    const end = ` ${number}`;
    name = `${firstChars(person.name, nameMax - end.length).trimEnd()}${end}`;
  }
  return name;
}

export function requireFreeName(services: Pick<Services, 'agents' | 'people'>, person: Named): void {
  if (!nameKey(person.name)) rejectField('Enter a name that others can read.', 'name');
  if (namesakesOf(services, person).length === 0) return;
  throw new OstrelError('conflict', `There is a ${person.name} already. Add a surname or an initial.`, {
    details: { field: 'name' },
  });
}

/** The owner hears of each name that they haven't given themselves. */
export function tellOfNewName(
  { notifications, people }: Pick<Services, 'notifications' | 'people'>,
  before: Named,
  { id, name }: Named,
  actor: string,
): void {
  if (name === before.name) return;
  const why = {
    [id]: 'They have changed their name themselves.',
    [systemId]: 'Two of your PCs had each given somebody this name.',
  };
  const body = why[actor] ?? `${people.nameOf(actor) ?? 'A colleague'} has changed it.`;
  const notice = {
    title: `${before.name} is called ${name} now`,
    body,
    route: `#/team/person/${id}`,
    tag: `name:${id}`,
  };
  notifications.notify({ person: humanId }, { kind: 'done', ...notice });
}

type SettleNeeds = Pick<
  Services,
  'agents' | 'bus' | 'clock' | 'db' | 'log' | 'notifications' | 'numbers' | 'people' | 'sync'
>;

/**
 * Two PCs may each give a name before they hear of each other. Whoever was given it later gets a number, on both PCs the same
 * one.
 */
export function settleNames(services: SettleNeeds, people: PeopleStore): void {
  const { bus, log } = services;
  const known = new Map(people.list().map(({ id, name }) => [id, name]));
  bus.on('person.removed', ({ id }) => void known.delete(id));
  bus.on('person.upserted', (person) => {
    const isNews = known.get(person.id) !== person.name;
    known.set(person.id, person.name);
    if (!isNews || person.owner || person.fromEmployer || !cameFromElsewhere(person)) return;
    guarded(log, 'two people go by one name', () => settleName(services, person), { personId: person.id });
  });
}

/** The owner may take any name. An agent that had it gets a number, or it would hear what is said to them. */
export function followOwnersName(
  services: Pick<Services, 'agents' | 'bus' | 'log' | 'notifications' | 'pcs'>,
  people: Pick<Services['people'], 'ownerName'>,
): void {
  const { bus, log } = services;
  let known = nameKey(people.ownerName());
  bus.on('settings.updated', () => {
    const before = known;
    known = nameKey(people.ownerName());
    if (known === before) return;
    for (const { id, name } of ownAgents(services).filter((agent) => nameKey(agent.name) === known))
      guarded(log, 'an agent goes by the name of the owner', () =>
        numberAgent(services, { id, name }, 'Your agent had the name that you go by.'),
      );
  });
}

export function numberAgent(
  { agents, notifications }: Pick<Services, 'agents' | 'notifications'>,
  { id, name }: Named,
  why: string,
): void {
  const title = `${name} is called ${agents.update(id, { name: agents.uniqueName(name) }).name} now`;
  notifications.notify(
    { person: humanId },
    { kind: 'done', title, body: why, route: `#/team/${id}`, tag: `name:${id}` },
  );
}

function settleName(services: SettleNeeds, person: Person): void {
  const { people } = services;
  // Namesakes that another PC has had all along are its owner's wish.
  const others = namesakesOf(services, person).filter(({ id }) => wasChangedHere(services, id));
  if (others.length === 0) return;
  const colleagues = [person, ...others.flatMap(({ id }) => people.repo.get(id) ?? [])];
  const byAge = colleagues.toSorted(
    (a, b) => namedAt(services, a) - namedAt(services, b) || a.createdAt - b.createdAt || (a.id < b.id ? -1 : 1),
  );
  // An agent keeps its name.
  const late = colleagues.length > others.length ? byAge.slice(1) : byAge;
  for (const { id, name } of late) people.save({ id, name: freePersonName(services, { id, name }) }, systemId);
}

function wasChangedHere({ numbers, sync }: SettleNeeds, id: string): boolean {
  const kind = isPersonId(id) ? 'people' : 'agents';
  return parseStamp(sync.records.units.get(kind, id)?.v)?.device === numbers.self()?.device;
}

/** All PCs have the same time of it. */
function namedAt(services: SettleNeeds, { id }: Person): number {
  const at = services.sync.records.units.get('people', id)?.at ?? 0;
  return Math.max(0, timeOf(new PartTimes(services, 'people').of(id, at), 'name'));
}
