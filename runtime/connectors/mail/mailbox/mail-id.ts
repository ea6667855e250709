import { mailboxOfLetter } from '../../../../common/connectors/letter-id.ts';
import type { CommandResult } from '../imap/imap-command.ts';
import { MailError } from './mail-error.ts';

interface MailIdParts {
  /** The app id of the mailbox. Ids from before they named it have none. */
  mailbox?: string;
  /** May hold slashes itself. */
  folder: string;
  uidValidity: number;
  uid: number;
}

/** The UIDVALIDITY tells whether the folder still counts the same way. */
export function mailId(folder: string, uidValidity: number | string, uid: number | string): string {
  return `${folder}/${uidValidity}/${uid}`;
}

export function parseMailId(id: string): MailIdParts {
  const mailbox = mailboxOfLetter(id);
  const place = mailbox ? id.slice(mailbox.length + 1) : id;
  const [, folder, uidValidity, uid] = /^(.+)\/(\d{1,10})\/(\d{1,10})$/s.exec(place) ?? [];
  if (!folder) throw new MailError('That is not a message id from search (mailbox:folder/uidvalidity/uid).');
  return { mailbox, folder, uidValidity: Number(uidValidity), uid: Number(uid) };
}

/** The first response code with that name: the command's own, or one that came before it. */
export function responseCode({ code, untagged }: CommandResult, name: string): string | undefined {
  const start = `${name} `;
  return [code, ...untagged.map((response) => response.code)].find((text) => text?.toUpperCase().startsWith(start));
}

/** The number that follows the name in a response code, as in "UIDVALIDITY 7". */
export function codeNumber(result: CommandResult, name: string): number | undefined {
  const [, digits] = /^\S+ (\d{1,10})$/.exec(responseCode(result, name) ?? '') ?? [];
  return digits === undefined ? undefined : Number(digits);
}
