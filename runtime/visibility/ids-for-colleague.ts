// A colleague's client is the owner's app, in which "human" means oneself. So the owner goes by "owner" there.
import { humanId, ownerEntryId } from '../../common/ids.ts';

// Who leads a company now may have worked for another, whose owner still stands in their old chats.
const formerOwnerId = 'former-owner';

export function idForColleague(personId: string, id: string): string {
  if (id === personId) return humanId;
  if (id === ownerEntryId) return formerOwnerId;
  return id === humanId ? ownerEntryId : id;
}

export function idFromColleague(personId: string, id: string): string {
  if (id === humanId) return personId;
  if (id === formerOwnerId) return ownerEntryId;
  return id === ownerEntryId ? humanId : id;
}
