import { eachField } from '../../../common/columns.ts';
import { isPlainObject, type JsonObject } from '../../../common/json.ts';
import { initialsAvatar } from '../../../common/org/avatars.ts';
import type { Person } from '../../../common/records/person.ts';
import type { KvStore } from '../../storage/kv-store.ts';

/**
 * On an employee's PC: the people of the employer's company, as that company last described them and `noteEmployerFacts` wrote it
 * down. Who has left is still among them, for their lines bear their name.
 */
export function employerPeople(kv: KvStore): Person[] {
  const facts = kv.get('company.employer', 'facts');
  const entries = isPlainObject(facts) && Array.isArray(facts.people) ? facts.people : [];
  return entries.filter(isPlainObject).flatMap((entry) => colleagueOf(entry) ?? []);
}

function colleagueOf({ id, name, title, ceo, invited, left }: JsonObject): Person | undefined {
  if (typeof id !== 'string' || typeof name !== 'string') return undefined;
  return eachField<Person>({
    id,
    name,
    title: (typeof title === 'string' && title) || (ceo ? 'CEO' : ''),
    avatar: initialsAvatar(id, name),
    status: left ? 'revoked' : invited ? 'invited' : 'active',
    owner: false,
    role: ceo ? 'ceo' : 'member',
    scopes: { spaces: [], startChats: true, assignAgents: true, plans: false },
    createdAt: 0,
    updatedAt: 0,
    fromEmployer: true,
    // The company tells no more of them.
    roleSince: undefined,
    asMember: undefined,
    managerId: undefined,
    joinedAt: undefined,
    revokedAt: undefined,
    devices: undefined,
  });
}
