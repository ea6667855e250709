// Everybody but the owner counts as a colleague of whom a turn may be: also who is not of the company, a mailbox, which
// stands for those who write to it, and a script, which names nobody.
import { isExternalId } from '../../common/chats/external-ids.ts';
import { isPersonId, ownerEntryId } from '../../common/ids.ts';
import { isMailSource } from '../../common/origin.ts';

export const scriptId = 'script';

export function isColleague(id: string): boolean {
  // On a member's PC, whoever leads the company is a colleague as well.
  return isPersonId(id) || id === ownerEntryId || isOutsider(id);
}

export function isOutsider(id: string): boolean {
  return id === scriptId || isExternalId(id) || isMailbox(id);
}

/** A mailbox goes by the origin of the turns that its new mail begins. */
export function isMailbox(id: string): boolean {
  return isMailSource(id);
}

/** Those for whom something is allowed for good: nobody knows one mail's sender from another's. */
export function asCrowd(people: readonly string[]): string[] {
  return [...new Set(people.map((id) => (isMailbox(id) ? id.replace(/#.*$/, '') : id)))];
}
