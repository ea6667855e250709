import type { ReconnectNeeded } from '../../outside/reconnect-needed.ts';
import type { SecretVault } from '../../security/secrets/secret-vault.ts';
import type { Connector, HttpConnector, MailConnector, MailServer } from '../../storage/connectors/connector.ts';
import type { DataPaths } from '../../storage/data-paths.ts';
import type { ImapLoginGuard } from '../mail/imap/login-guard.ts';
import type { KeptValue, LetterNotInSent, MailMark, MailTarget, NewMailInfo } from '../mail/mail-target.ts';
import type { AppSignIn } from '../sign-in/app-sign-in.ts';

export interface MailServers {
  imap: MailServer;
  smtp: MailServer;
  /** Where the provider wants another login than the address. */
  user?: string;
}

/** What a connector's entry leaves open, and a connection needs. */
export interface TargetSources {
  secrets: Pick<SecretVault, 'use' | 'redact'>;
  signIn: Pick<AppSignIn, 'authHeaders'>;
  paths: Pick<DataPaths, 'data' | 'workspace'>;
  /** False once the connector was edited or removed. */
  isCurrent(connector: Connector): boolean;
  /** The origin of a plain address on the home network that the person typed in. */
  home(connector: HttpConnector): string | undefined;
  mailServers(connector: MailConnector): Promise<MailServers>;
  /** Gives the mailbox's generation. */
  identify(connector: MailConnector, servers: MailServers): string;
  loginGuard(connector: MailConnector): ImapLoginGuard;
  /** A throw keeps the mail unreported, to be reported again. */
  onNewMail(id: string, info: NewMailInfo): void;
  /** The watch of a mailbox could not log in. */
  onRefused(id: string, error: ReconnectNeeded): void;
  /** The watch of a mailbox reaches its server no more. */
  onLost(id: string): void;
  /** The mailboxes' newest connections. One that is on its way out may still run a call, but watches no more. */
  newest: WeakMap<MailConnector, MailTarget>;
  /** The person's. */
  zone(): string;
  mailMark(connector: MailConnector): KeptValue<MailMark>;
  mailFull(connector: MailConnector): KeptValue<string | undefined>;
  lettersNotInSent(connector: MailConnector): KeptValue<LetterNotInSent[]>;
}
