import { isMailAddress, type MailAddress } from './mail-address.ts';
import type { ParsedMail } from './parse-message.ts';

const maxReferences = 20;

export function replySubject(subject: string): string {
  return (/^\s*(re|aw|sv|antw)\s*:/i.test(subject) ? subject : `Re: ${subject}`).trim();
}

/** Nobody stands in both lists, and the own address in neither. */
export function replyRecipients(
  { from, replyTo, to, cc }: Pick<ParsedMail, 'from' | 'replyTo' | 'to' | 'cc'>,
  own: string,
  all: boolean,
): { to: MailAddress[]; cc: MailAddress[] } {
  const isOther = ({ address }: MailAddress) => address.toLowerCase() !== own.toLowerCase();
  const used = new Set([own.toLowerCase()]);
  const unused = (list: MailAddress[]) =>
    list.filter(({ address }) => {
      const key = address.toLowerCase();
      // A stranger wrote these: one that is no address would reach somebody else, or break our headers.
      return isMailAddress(address) && !used.has(key) && used.add(key);
    });
  const authors = [replyTo, from].find((people) => people.some(isOther));
  // Own mail is answered to the people it went to; mail without a sender that can be read, to nobody.
  const isOwn = from.length > 0 && !authors;
  return { to: unused(isOwn ? to : (authors ?? [])), cc: all ? unused([...to, ...cc]) : [] };
}

export function replyThreading({ messageId, references }: Pick<ParsedMail, 'messageId' | 'references'>): {
  inReplyTo?: string;
  references: string[];
} {
  const known = references.filter(isSendableId);
  if (!messageId || !isSendableId(messageId)) return { references: known.slice(-maxReferences) };
  return { inReplyTo: messageId, references: [...known.slice(1 - maxReferences), messageId] };
}

/** Ids come from strangers too; one that fits no header line would keep the reply from being sent. */
function isSendableId(id: string): boolean {
  return /^[\x21-\x7e]{3,500}$/.test(id);
}
