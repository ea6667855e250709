/** An entry of `mail.json`, which agents may write, too. */
export interface MailboxSettings {
  address: string;
  /** Most often a handle. */
  password: string;
  user?: string;
  /** Found by the address when absent. */
  imap?: MailServer;
  smtp?: MailServer;
  contactStopFile?: string;
  /** The id or name of the agent whose job incoming mail is; the owner's assistant when absent, nobody when false. */
  agent?: string | false;
}

/** There is no unencrypted mode: "starttls" begins in plain TCP and is upgraded before anything else is said. */
export interface MailServer {
  host: string;
  port: number;
  tls: 'implicit' | 'starttls';
}

interface MailboxField {
  /** Where the person sets it: in Settings › Apps as they add the mailbox, there also later, or in the file alone. */
  set: 'added' | 'later' | 'file';
  /** The skill connect-apps tells agents what it does. */
  inSkill: boolean;
  /** Once it changes, the mailbox waits for a new yes, on the person's other PCs too: what decides where the password goes. */
  isAllowedAnew: boolean;
  /** It holds agents back, so they don't lift it by themselves. */
  isBrake: boolean;
}

/** The types lead on from here: to `mailbox.ts` of the page, to `connector-facts.ts`, and for a brake to `app-consent.ts`. */
export const mailboxFields = {
  address: { set: 'added', inSkill: true, isAllowedAnew: true, isBrake: false },
  password: { set: 'later', inSkill: true, isAllowedAnew: true, isBrake: false },
  user: { set: 'file', inSkill: false, isAllowedAnew: true, isBrake: false },
  imap: { set: 'later', inSkill: true, isAllowedAnew: true, isBrake: false },
  smtp: { set: 'later', inSkill: true, isAllowedAnew: true, isBrake: false },
  contactStopFile: { set: 'file', inSkill: true, isAllowedAnew: false, isBrake: true },
  agent: { set: 'later', inSkill: true, isAllowedAnew: false, isBrake: false },
} as const satisfies Record<keyof MailboxSettings, MailboxField>;

type Fields = typeof mailboxFields;
type FieldsWith<Facts> = { [Name in keyof Fields]: Fields[Name] extends Facts ? Name : never }[keyof Fields];

export type MailboxFieldOnPage = FieldsWith<{ set: 'added' | 'later' }>;
export type LaterMailboxField = FieldsWith<{ set: 'later' }>;
export type MailboxFieldAllowedAnew = FieldsWith<{ isAllowedAnew: true }>;
export type MailboxBrake = FieldsWith<{ isBrake: true }>;
