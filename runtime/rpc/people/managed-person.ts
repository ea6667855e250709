import { OstrelError } from '../../../common/errors.ts';
import type { Person } from '../../../common/records/person.ts';
import type { Services } from '../../services.ts';
import { personRecordForPerson } from '../../visibility/person-record.ts';
import type { ChatCallerView } from '../callers/chat-caller.ts';

/** The real id of the person a call is about. The owner manages everybody, a CEO only the members. */
export function managedPersonId({ people }: Services, caller: ChatCallerView, id: string): string {
  if (!caller.person) return id;
  const personId = caller.real(id);
  if (people.require(personId).role !== 'ceo') return personId;
  throw new OstrelError('forbidden', 'The owner of the organisation changes the CEOs.', { details: { personId } });
}

export function personAnswer({ person: viewer }: ChatCallerView, person: Person): Person {
  return viewer ? personRecordForPerson(viewer.id, person, viewer.role === 'ceo') : person;
}
