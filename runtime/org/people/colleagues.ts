// On a member's PC: the people of the employer's company, as that company last described them. Who has left is still among them, for
// their lines bear their name.
import { dropUndefined } from '../../../common/columns.ts';
import { humanId, ownerEntryId } from '../../../common/ids.ts';
import { asObject, asObjects, type JsonObject } from '../../../common/json.ts';
import { initialsAvatar } from '../../../common/org/avatars.ts';
import type { Person } from '../../../common/records/person.ts';
import type { UserFacts } from '../../../common/records/user-facts.ts';
import type { Services } from '../../services.ts';
import { emitArrived } from '../../storage/arrived.ts';

/** As it is kept here. */
interface Colleague extends Omit<UserFacts, 'role' | 'status'> {
  id: string;
  ceo: boolean;
  invited?: true;
  left?: true;
  /** For the pages that are put in front of them. */
  pcs: { id: string; name: string }[];
}

const place = ['company.employer', 'facts'] as const;

export function employerPeople({ kv }: Pick<Services, 'kv'>): Person[] {
  return asObjects(asObject(kv.get(...place)).people)
    .filter(isColleague)
    .map(personOf);
}

function isColleague(entry: JsonObject): entry is JsonObject & Colleague {
  return typeof entry.id === 'string' && typeof entry.name === 'string';
}

function personOf({ id, ceo, invited, left, pcs: _, ...told }: Colleague): Person {
  return {
    ...told,
    id,
    title: told.title || (ceo ? 'CEO' : ''),
    avatar: initialsAvatar(id, told.name),
    status: left ? 'revoked' : invited ? 'invited' : 'active',
    owner: false,
    role: ceo ? 'ceo' : 'member',
    scopes: { spaces: [], startChats: true, assignAgents: true, plans: false },
    createdAt: 0,
    updatedAt: 0,
    fromEmployer: true,
  };
}

/** Keeps what the company's lists say now, and tells the page and the agents here of what has changed. */
export function noteEmployerFacts(services: Pick<Services, 'clock' | 'db' | 'kv' | 'bus' | 'numbers' | 'pcs'>): void {
  const { numbers, kv, clock, pcs, db } = services;
  if (pcs.ofCompany().length === 0) return;
  const own = numbers.self()?.user;
  const devices = numbers.devices();
  // Whoever joins does so with a device, which stays in the list when it is removed.
  const joined = new Set(numbers.devices({ withRemoved: true }).map(({ user }) => user));
  const people = numbers
    .users()
    .filter(({ n, kind, status }) => n !== own && kind === 'human' && (status === 'active' || joined.has(n)))
    .map(({ n, ref, kind: _kind, addedAt: _addedAt, manager: _manager, role, status, ...told }) =>
      dropUndefined<Colleague>({
        id: ref === humanId ? ownerEntryId : ref,
        ...told,
        ceo: role === 'ceo',
        invited: joined.has(n) ? undefined : true,
        left: status === 'active' ? undefined : true,
        pcs: devices
          .filter(({ user, kind }) => user === n && kind === 'pc')
          .map((pc) => ({ id: pc.ref, name: pc.name })),
      }),
    );
  const facts = { people };
  if (JSON.stringify(kv.get(...place)) === JSON.stringify(facts)) return;
  const before = new Map(employerPeople(services).map((person) => [person.id, JSON.stringify(person)]));
  kv.set(...place, facts, clock.now());
  db.afterCommit(() => {
    for (const person of employerPeople(services)) {
      if (before.get(person.id) !== JSON.stringify(person)) emitArrived(services, 'person.upserted', person);
      before.delete(person.id);
    }
    for (const id of before.keys()) emitArrived(services, 'person.removed', { id });
  });
}
