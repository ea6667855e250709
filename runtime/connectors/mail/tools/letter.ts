import type { JsonObject } from '../../../../common/json.ts';
import type { MailFile } from '../mime/file-part.ts';
import type { MailAddress } from '../mime/mail-address.ts';
import { peopleText } from './header-text.ts';

export interface Letter {
  to: MailAddress[];
  cc: MailAddress[];
  bcc: MailAddress[];
  subject: string;
  text: string;
  files: readonly MailFile[];
  inReplyTo?: string;
  references?: string[];
}

/** The letter as a tool's record shows it. */
export function letterRecord({ to, cc, bcc, subject, files }: Letter): JsonObject {
  const names = files.map(({ name }) => name);
  return {
    to: peopleText(to),
    cc: peopleText(cc),
    bcc: peopleText(bcc),
    subject,
    ...(names.length > 0 && { files: names }),
  };
}

/** " with a.pdf", for the end of a sentence. */
export function filesText({ files }: Letter): string {
  return files.length > 0 ? ` with ${files.map(({ name }) => name).join(', ')}` : '';
}
