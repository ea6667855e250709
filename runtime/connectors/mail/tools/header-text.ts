import { brief } from '../../../../common/text/cut-text.ts';
import { decodeWords } from '../mime/encoded-words.ts';
import { formatAddressList, type MailAddress } from '../mime/mail-address.ts';

const maxPeopleChars = 4000;

/** The longest subject that an agent reads or writes. */
export const maxSubject = 1000;

/** Strangers choose how long their headers are, and an agent pays for what it reads. */
export function peopleText(list: readonly MailAddress[]): string {
  return brief(formatAddressList(list), maxPeopleChars);
}

export function subjectText(subject = ''): string {
  return brief(decodeWords(subject), maxSubject);
}
