import { isPersonId } from '../../common/ids.ts';
import type { Services } from '../services.ts';
import { isActivePerson } from '../storage/people-store.ts';
import { leaderOfWork } from './partner.ts';

/** Who is told of trouble with an agent's work: the colleagues whom it is for, or else whoever leads the company and wants it. */
export function whoHearsOfTrouble(
  services: Pick<Services, 'db' | 'chats' | 'tasks'>,
  people: readonly string[],
  work: { conversationId?: string; taskId?: string },
): string[] {
  const colleagues = people.filter((id) => isPersonId(id) && isActivePerson(services.db, id));
  return colleagues.length > 0 ? colleagues : [leaderOfWork(services, work)];
}
