import type { JsonObject } from '../../../../common/json.ts';
import type { MailAddress } from '../mime/mail-address.ts';
import { peopleText } from './header-text.ts';

export interface Letter {
  to: MailAddress[];
  cc: MailAddress[];
  bcc: MailAddress[];
  subject: string;
  text: string;
  inReplyTo?: string;
  references?: string[];
}

/** The letter as a tool's record shows it. */
export function letterRecord({ to, cc, bcc, subject }: Letter): JsonObject {
  return { to: peopleText(to), cc: peopleText(cc), bcc: peopleText(bcc), subject };
}
