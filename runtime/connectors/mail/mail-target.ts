import type { MailServer } from '../../../common/connectors/mailbox-settings.ts';
import type { MaskedText } from '../../../common/portion.ts';
import type { ReconnectNeeded } from '../../outside/reconnect-needed.ts';
import type { DataPaths } from '../../storage/data-paths.ts';
import type { ImapLoginGuard } from './imap/login-guard.ts';
import type { MailLogin } from './mail-server.ts';

/** Everything that a mailbox is opened with. */
export interface MailTarget {
  kind: 'mail';
  /** Of the connected app. */
  id: string;
  address: string;
  imap: MailServer;
  smtp: MailServer;
  /** A list of people who must not get mail from here. Relative only when it lies outside the workspace. */
  contactStopFile?: string;
  /** The company's own database is never opened as such a list. */
  paths: Pick<DataPaths, 'data'>;
  /** That of the person, who reads the times. */
  zone(): string;
  /** For what is read in parts. */
  mask(text: string): MaskedText;
  /** Shared by every connection that logs in to this mailbox. */
  series?: ImapLoginGuard;
  /** Fails with `ReconnectNeeded` when there is no password. */
  login(): Promise<MailLogin>;
  /** Throws once the mailbox has other settings than those it was opened with. */
  assertCurrent?(): void;
  /** Without it nobody watches for new mail. A throw keeps the mail unreported, to be reported again. */
  onNewMail?(info: NewMailInfo): void;
  /** Nobody but the watch may log in for days: what it is refused, the person must hear of. */
  onRefused?(error: ReconnectNeeded): void;
  /** The watch tried for a while and reaches nobody. */
  onLost?(): void;
  mark?: KeptValue<MailMark>;
  /** In the words for the person, while the mailbox has no room for more letters. */
  full?: KeptValue<string | undefined>;
  /** The letters that Sent may lack, the newest first. */
  notInSent?: KeptValue<LetterNotInSent[]>;
}

/** How far the inbox was reported: its UIDVALIDITY and the first UID that was not. */
export interface MailMark {
  validity: number;
  next: number;
  /** UIDs end with their UIDVALIDITY. This tells then what is new. */
  newest?: NewestMail;
}

/** The mail of the latest second in which some arrived. */
export interface NewestMail {
  /** By the server's clock (ms). */
  at: number;
  /** The marks of these letters: others of the same second may come after them. */
  letters: string[];
}

/** A letter that went out, or may have, while nobody saw its copy in Sent. */
export interface LetterNotInSent {
  messageId: string;
  /** The addresses of all who were to get it. */
  to: string;
  subject: string;
  at: number;
  /** The mail server took it. */
  isSent: boolean;
}

export interface KeptValue<Value> {
  /** Whatever was stored; it is checked by the reader. */
  get(): unknown;
  set(value: Value): void;
}

/** A letter in Sent that a mail server gave back. */
export interface UndeliveredLetter {
  /** Its Message-ID. */
  letter: string;
  /** The id of the mail that says so. */
  report: string;
  to: string;
  subject: string;
}

export interface NewMailInfo {
  /** 0 when there is only `undelivered`. */
  count: number;
  /** Of the newest message. */
  from?: string;
  subject?: string;
  messageIds?: string[];
  undelivered?: UndeliveredLetter[];
  /** When the mail before them arrived, where `messageIds` does not name them all. */
  since?: number;
  /** The settings of the mailbox that the notice belongs to; added by the target. */
  generation?: string;
}
