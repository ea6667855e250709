import { humanId, isPersonId } from '../../common/ids.ts';
import type { Services } from '../services.ts';
import { isActivePerson } from '../storage/people-store.ts';

/** Who is told of trouble with an agent's work: the colleagues whom it is for, or else the owner. */
export function whoHearsOfWork({ db }: Pick<Services, 'db'>, people: readonly string[]): string[] {
  const colleagues = people.filter((id) => isPersonId(id) && isActivePerson(db, id));
  return colleagues.length > 0 ? colleagues : [humanId];
}
