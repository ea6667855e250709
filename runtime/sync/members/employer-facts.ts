import { dropUndefined } from '../../../common/columns.ts';
import { humanId, ownerEntryId } from '../../../common/ids.ts';
import type { Person } from '../../../common/records/person.ts';
import { employerPeople } from '../../org/people/colleagues.ts';
import type { Services } from '../../services.ts';
import { emitArrived } from '../../storage/arrived.ts';

/** On a member's PC: the people of the company and their PCs, as the page and the agents there know them. */
export function noteEmployerFacts(services: Pick<Services, 'clock' | 'db' | 'kv' | 'bus' | 'numbers' | 'pcs'>): void {
  const { numbers, kv, clock, pcs } = services;
  if (pcs.ofCompany().length === 0) return;
  const own = numbers.self()?.user;
  const devices = numbers.devices();
  // Whoever joins does so with a device, which stays in the list when it is removed.
  const joined = new Set(numbers.devices({ withRemoved: true }).map(({ user }) => user));
  const people = numbers
    .users()
    .filter(({ n, kind, status }) => n !== own && kind === 'human' && (status === 'active' || joined.has(n)))
    .map(({ n, ref, name, title, role, status }) =>
      dropUndefined({
        id: ref === humanId ? ownerEntryId : ref,
        name,
        title,
        ceo: role === 'ceo',
        invited: joined.has(n) ? undefined : true,
        left: status === 'active' ? undefined : true,
        pcs: devices
          .filter(({ user, kind }) => user === n && kind === 'pc')
          .map((pc) => ({ id: pc.ref, name: pc.name })),
      }),
    );
  const facts = { people };
  if (JSON.stringify(kv.get('company.employer', 'facts')) === JSON.stringify(facts)) return;
  const before = employerPeople(kv);
  kv.set('company.employer', 'facts', facts, clock.now());
  services.db.afterCommit(() => tellOfColleagues(services, before));
}

function tellOfColleagues(services: Pick<Services, 'bus' | 'kv'>, before: Person[]): void {
  const known = new Map(before.map((person) => [person.id, JSON.stringify(person)]));
  for (const person of employerPeople(services.kv)) {
    if (known.get(person.id) !== JSON.stringify(person)) emitArrived(services, 'person.upserted', person);
    known.delete(person.id);
  }
  for (const id of known.keys()) emitArrived(services, 'person.removed', { id });
}
