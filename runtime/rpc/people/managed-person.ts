import { OstrelError } from '../../../common/errors.ts';
import type { Person } from '../../../common/records/person.ts';
import type { Services } from '../../services.ts';
import { personForColleague } from '../../visibility/person-for-colleague.ts';
import type { ChatCallerView } from '../callers/chat-caller.ts';

/** The real id of the person a call is about. The owner manages everybody, a CEO only the members. */
export function managedPersonId({ people }: Services, caller: ChatCallerView, id: string): string {
  if (!caller.colleague) return id;
  const personId = caller.real(id);
  if (people.require(personId).role !== 'ceo') return personId;
  throw new OstrelError('forbidden', 'The owner of the organisation changes the CEOs.', { details: { personId } });
}

export function personAnswer({ colleague: viewer }: ChatCallerView, person: Person): Person {
  return viewer ? personForColleague(viewer.id, person, viewer.role === 'ceo') : person;
}
