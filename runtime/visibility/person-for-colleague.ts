import type { Person, PersonScopes } from '../../common/records/person.ts';
import { personFields } from '../../common/records/person-columns.ts';
import { idForColleague } from './ids-for-colleague.ts';
import { toldTo } from './told.ts';

const undisclosed: PersonScopes = { spaces: [], startChats: true, assignAgents: true, plans: false };

export function personForColleague(viewerId: string, person: Person, viewerIsCeo: boolean): Person {
  const forms = {
    id: idForColleague(viewerId, person.id),
    managerId: person.managerId && idForColleague(viewerId, person.managerId),
  };
  return viewerIsCeo || person.id === viewerId
    ? toldTo('whole', person, personFields, forms)
    : toldTo('others', person, personFields, { ...forms, scopes: undisclosed });
}
