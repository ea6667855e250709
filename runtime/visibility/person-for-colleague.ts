import type { Person, PersonScopes } from '../../common/records/person.ts';
import { idForColleague } from './ids-for-colleague.ts';
import { toldTo } from './told.ts';

const toAll = { others: 'all', whole: 'all' } as const;
const inForm = { others: 'form', whole: 'form' } as const;
const notToOthers = { others: 'none', whole: 'all' } as const;

/** `whole` is for that person and for a CEO. */
const personTells = {
  id: inForm,
  name: toAll,
  title: toAll,
  avatar: toAll,
  status: toAll,
  owner: toAll,
  role: toAll,
  roleSince: toAll,
  scopes: { others: 'form', whole: 'all' },
  asMember: notToOthers,
  managerId: inForm,
  createdAt: toAll,
  updatedAt: toAll,
  joinedAt: toAll,
  revokedAt: toAll,
  devices: notToOthers,
  fromEmployer: toAll,
} as const satisfies Record<keyof Person, object>;

const undisclosed: PersonScopes = { spaces: [], startChats: true, assignAgents: true, plans: false };

export function personForColleague(viewerId: string, person: Person, viewerIsCeo: boolean): Person {
  const forms = {
    id: idForColleague(viewerId, person.id),
    managerId: person.managerId && idForColleague(viewerId, person.managerId),
  };
  return viewerIsCeo || person.id === viewerId
    ? toldTo('whole', person, personTells, forms)
    : toldTo('others', person, personTells, { ...forms, scopes: undisclosed });
}
