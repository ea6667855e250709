// Everybody but the owner counts as a colleague of whom a turn may be: also who is not of the company, a mailbox, which
// stands for those who write to it, and a script, which names nobody.
import { isExternalId } from '../../common/chats/external-ids.ts';
import { letterId } from '../../common/connectors/letter-id.ts';
import { isPersonId, ownerEntryId } from '../../common/ids.ts';
import { isMailSource, type Origin } from '../../common/origin.ts';

export const scriptId = 'script';

export function isColleague(id: string): boolean {
  // On a member's PC, whoever leads the company is a colleague as well.
  return isPersonId(id) || id === ownerEntryId || isOutsider(id);
}

export function isOutsider(id: string): boolean {
  return id === scriptId || isExternalId(id) || isMailSender(id);
}

/** Whoever wrote to a mailbox. It goes by the origin of the turns that its new mail begins. */
export function isMailSender(id: string): boolean {
  return isMailSource(id);
}

/**
 * Who wrote the letters that began some work. Each is known by the letter alone, "app:post#7-12" by INBOX/7/12, so that
 * whatever comes of it stays apart from the other mail. Where no letter is known, the mailbox stands for all who write to it.
 */
export function sendersOf({ source, mailProvenance, mailScope }: Origin): string[] {
  const { messageIds = [] } = mailProvenance ?? mailScope ?? {};
  const senders = messageIds.map((id) => id.replace(/^INBOX\/(\d+)\/(\d+)$/, `${source}#$1-$2`));
  return senders.length > 0 ? senders : [source];
}

/** The letter by which somebody is known, as agents name it. */
export function letterOf(id: string): string | undefined {
  const [, mailbox = '', counted, uid] = (isMailSender(id) && /^\w+:(.+)#(\d+)-(\d+)$/.exec(id)) || [];
  return uid && letterId(mailbox, `INBOX/${counted}/${uid}`);
}

/** Those for whom something is allowed for good: nobody knows one mail's sender from another's. */
export function asCrowd(people: readonly string[]): string[] {
  return [...new Set(people.map((id) => (isMailSender(id) ? id.replace(/#.*$/, '') : id)))];
}
