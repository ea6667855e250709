import { isPlainObject } from '../../../../common/json.ts';
import { weekMs } from '../../../../common/time/durations.ts';
import { imapString } from '../imap/imap-strings.ts';
import type { LetterNotInSent, MailTarget } from '../mail-target.ts';
import type { ImapMailbox } from '../mailbox/imap-mailbox.ts';
import { MailError } from '../mailbox/mail-error.ts';

const maxKept = 50;
const maxShown = 10;

/** The newest first. */
function lettersNotInSent({ notInSent }: MailTarget): LetterNotInSent[] {
  const kept = notInSent?.get();
  return Array.isArray(kept) ? kept.filter((letter) => isPlainObject(letter) && typeof letter.to === 'string') : [];
}

/** In the place of what was noted of the letter and of its earlier tries. */
export function noteNotInSent(target: MailTarget, letter: LetterNotInSent): void {
  const others = lettersNotInSent(target).filter(
    (other) => other.messageId !== letter.messageId && !isEarlierTry(other, letter),
  );
  target.notInSent?.set([letter, ...others].slice(0, maxKept));
}

/** It did not go out, or Sent holds it. */
export function forgetNotInSent(target: MailTarget, { messageId }: Pick<LetterNotInSent, 'messageId'>): void {
  const letters = lettersNotInSent(target);
  const others = letters.filter((letter) => letter.messageId !== messageId);
  if (others.length < letters.length) target.notInSent?.set(others);
}

/** An agent may know of no earlier try: whatever ended the connection may have ended its turn too. */
export function refuseSecondTry(target: MailTarget, letter: LetterNotInSent): void {
  const earlier = lettersNotInSent(target).find((other) => isEarlierTry(other, letter));
  if (!earlier) return;
  throw new MailError(
    `Not sent: ${triedLetter(earlier)} Only if it is known that it did not arrive, or the person wants it sent once more: again: true.`,
  );
}

export async function missingInSent(mailbox: ImapMailbox, target: MailTarget): Promise<string[]> {
  const missing: string[] = [];
  for (const letter of lettersNotInSent(target).slice(0, maxShown)) {
    // Some providers put the copy there themselves.
    const { uids } = await mailbox.search({ role: 'sent' }, ['HEADER Message-ID', imapString(letter.messageId)]);
    if (uids.length > 0) forgetNotInSent(target, letter);
    else missing.push(triedLetter(letter));
  }
  return missing;
}

/** Written again, a letter has other words but the same subject. Much later it is another letter. */
function isEarlierTry(earlier: LetterNotInSent, { to, subject, at }: LetterNotInSent): boolean {
  return !earlier.isSent && earlier.to === to && earlier.subject === subject && earlier.at > at - weekMs;
}

function triedLetter({ subject, to, at, isSent }: LetterNotInSent): string {
  const when = new Date(at).toISOString().slice(0, 16).replace('T', ' ');
  return isSent
    ? `"${subject}" to ${to} went out (${when} UTC), without a copy in Sent.`
    : `"${subject}" to ${to} may have gone out (${when} UTC): nobody saw the mail server's answer.`;
}
