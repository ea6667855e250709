// A colleague's client is the owner's app, in which "human" means oneself. So the owner goes by "owner" there.
import { humanId, ownerEntryId } from '../../common/ids.ts';

export function idForPerson(personId: string, id: string): string {
  if (id === personId) return humanId;
  return id === humanId ? ownerEntryId : id;
}

export function idFromPerson(personId: string, id: string): string {
  if (id === humanId) return personId;
  return id === ownerEntryId ? humanId : id;
}
