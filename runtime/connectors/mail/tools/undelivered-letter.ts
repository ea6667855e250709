import { imapString } from '../imap/imap-strings.ts';
import { envelopeOf, imapBytes } from '../imap/response-values.ts';
import type { UndeliveredLetter } from '../mail-target.ts';
import type { ImapMailbox } from '../mailbox/imap-mailbox.ts';
import { failedLetter } from '../mime/delivery-report.ts';
import { peopleText, subjectText } from './header-text.ts';

/** A report holds little before the letter itself, of which the headers suffice. */
const reportStart = 'BODY.PEEK[]<0.262144>';

/**
 * The letter that a delivery report gives back. Anybody can write such a report, and spammers have many sent to addresses
 * that they misuse, so only a letter that lies in Sent counts.
 */
export async function undeliveredLetter(mailbox: ImapMailbox, report: string): Promise<UndeliveredLetter | undefined> {
  const { uid } = await mailbox.locate(report);
  const bytes = imapBytes((await mailbox.fetch([uid], reportStart)).get(uid)?.get('BODY[]'));
  const letter = failedLetter(bytes);
  if (!letter || !(await mailbox.special('sent'))) return undefined;
  const {
    uids: [copy],
  } = await mailbox.search({ role: 'sent' }, ['HEADER Message-ID', imapString(letter)]);
  if (copy === undefined) return undefined;
  const { to, subject } = envelopeOf((await mailbox.fetch([copy], 'ENVELOPE')).get(copy)?.get('ENVELOPE'));
  return { letter, report, to: peopleText(to), subject: subjectText(subject) };
}
