import { ReconnectNeeded } from '../../../outside/reconnect-needed.ts';
import { McpTransportError } from '../../mcp/mcp-errors.ts';
import type { MailLogin } from '../mail-server.ts';
import type { CommandResult } from './imap-command.ts';
import { ImapCommandError } from './imap-command-error.ts';
import type { ImapConnection } from './imap-connection.ts';
import { imapString } from './imap-strings.ts';

export type LoginMethod = 'plain' | 'login';

interface LoginOptions {
  /** What worked before. */
  method?: LoginMethod;
  /** May try the other method after a refusal. */
  fallback?: boolean;
  /** For every refused command that a provider counts. */
  onRefused?(): void;
}

const passing = ['UNAVAILABLE', 'INUSE', 'LIMIT', 'SERVERBUG'];
/** The person must do something first, so another method would only be refused as well. */
const final = ['ALERT', 'CONTACTADMIN', 'EXPIRED', 'PRIVACYREQUIRED', 'AUTHORIZATIONFAILED'];

/** Gives the method that worked. A refused login is a `ReconnectNeeded`. */
export async function logIn(
  connection: ImapConnection,
  login: MailLogin,
  { method, fallback, onRefused }: LoginOptions = {},
): Promise<LoginMethod> {
  let answer: CommandResult | undefined;
  const attempt = async (way: LoginMethod): Promise<LoginMethod> => {
    try {
      answer = await (way === 'plain' ? authenticatePlain(connection, login) : plainLogin(connection, login));
      return way;
    } catch (error) {
      if (error instanceof ImapCommandError && !error.hasCode(...passing)) onRefused?.();
      throw error;
    }
  };
  const first = method === 'login' || !connection.has('AUTH=PLAIN') ? 'login' : 'plain';
  const worked = await attempt(first)
    .catch((error) => {
      if (first === 'plain' && fallback && allowsFallback(connection, error)) return attempt('login');
      throw error;
    })
    .catch((error) => {
      throw error instanceof ImapCommandError ? refusedLogin(connection, error) : error;
    });
  if (!/^CAPABILITY /i.test(answer?.code ?? '')) await connection.capability();
  return worked;
}

function refusedLogin({ server }: ImapConnection, error: ImapCommandError): Error {
  return error.hasCode(...passing)
    ? new McpTransportError(`${server.host} cannot sign in right now – try again later.`)
    : new ReconnectNeeded(loginRefusedText(error));
}

function authenticatePlain(connection: ImapConnection, { user, password }: MailLogin) {
  const response = Buffer.from(`\0${user}\0${password}`).toString('base64');
  const secrets = [response, password];
  if (connection.has('SASL-IR')) return connection.command([`AUTHENTICATE PLAIN ${response}`], { secrets });
  const answers = [response];
  // An unexpected second question is cancelled.
  const onCont = () => connection.answer(answers.shift() ?? '*');
  return connection.command(['AUTHENTICATE PLAIN'], { onCont, secrets });
}

async function plainLogin(connection: ImapConnection, { user, password }: MailLogin) {
  if (connection.has('LOGINDISABLED')) {
    throw new McpTransportError(`${connection.server.host} does not allow a password login here.`);
  }
  const argument = imapString(password);
  return connection.command(['LOGIN', imapString(user), argument], { secrets: [password, String(argument)] });
}

function allowsFallback(connection: ImapConnection, error: unknown): boolean {
  const isFinal = !(error instanceof ImapCommandError) || error.alert || error.hasCode(...passing, ...final);
  return !isFinal && !connection.has('LOGINDISABLED') && connection.isOpen;
}

function loginRefusedText({ code, said, alert }: ImapCommandError): string {
  const told = `${code ? `${code.split(' ')[0]} ` : ''}${said}${alert ? ` [ALERT] ${alert}` : ''}`;
  const words = told.replace(/["\\]/g, "'").slice(0, 120).trim();
  return words
    ? `The mail server refused the login (server: "${words}").`
    : 'The mail server refused the login – check the address and the app password.';
}
