import { eachField } from '../../common/columns.ts';
import type { Person, PersonScopes } from '../../common/records/person.ts';
import { idForColleague } from './ids-for-colleague.ts';

const undisclosed: PersonScopes = { spaces: [], startChats: true, assignAgents: true, plans: false };

/** A person's devices and scopes are shown to that person and to a CEO only. */
export function personForColleague(viewerId: string, person: Person, viewerIsCeo: boolean): Person {
  const { name, title, avatar, status, owner, role, roleSince, scopes, asMember, managerId, devices } = person;
  const { createdAt, updatedAt, joinedAt, revokedAt, fromEmployer } = person;
  const isDisclosed = viewerIsCeo || person.id === viewerId;
  return eachField({
    id: idForColleague(viewerId, person.id),
    name,
    title,
    avatar,
    status,
    owner,
    role,
    roleSince,
    scopes: isDisclosed ? scopes : undisclosed,
    asMember: isDisclosed ? asMember : undefined,
    managerId: managerId && idForColleague(viewerId, managerId),
    createdAt,
    updatedAt,
    joinedAt,
    revokedAt,
    devices: isDisclosed ? devices : undefined,
    fromEmployer,
  });
}
