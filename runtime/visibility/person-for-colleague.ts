import { dropUndefined } from '../../common/columns.ts';
import type { Person, PersonScopes } from '../../common/records/person.ts';
import { idForColleague } from './ids-for-colleague.ts';

const undisclosed: PersonScopes = { spaces: [], startChats: true, assignAgents: true, plans: false };

/** A person's devices and scopes are shown to that person and to a CEO only. */
export function personForColleague(viewerId: string, person: Person, viewerIsCeo: boolean): Person {
  return dropUndefined({
    ...person,
    ...(viewerIsCeo || person.id === viewerId ? {} : { devices: undefined, scopes: undisclosed, asMember: undefined }),
    id: idForColleague(viewerId, person.id),
    managerId: person.managerId && idForColleague(viewerId, person.managerId),
  });
}
