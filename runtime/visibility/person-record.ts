import { dropUndefined } from '../../common/columns.ts';
import type { Person, PersonScopes } from '../../common/records/person.ts';
import { idForPerson } from './person-ids.ts';

const undisclosed: PersonScopes = { spaces: [], startChats: true, assignAgents: true };

/** A person's devices and scopes are shown to that person and to a CEO only. */
export function personRecordForPerson(viewerId: string, person: Person, viewerIsCeo: boolean): Person {
  return dropUndefined({
    ...person,
    ...(viewerIsCeo || person.id === viewerId ? {} : { devices: undefined, scopes: undisclosed }),
    id: idForPerson(viewerId, person.id),
    managerId: person.managerId && idForPerson(viewerId, person.managerId),
  });
}
