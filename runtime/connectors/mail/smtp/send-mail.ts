import { secondMs } from '../../../../common/time/durations.ts';
import { waitAtMost } from '../../../../common/time/wait-at-most.ts';
import { ReconnectNeeded } from '../../../outside/reconnect-needed.ts';
import type { MailServer } from '../../../storage/connectors/connector.ts';
import { McpTransportError } from '../../mcp/mcp-errors.ts';
import type { MailLogin, MailSockets } from '../mail-server.ts';
import { asciiAddress } from '../mime/mail-address.ts';
import { withSent } from '../wire/mail-transport-error.ts';
import { SmtpConnection, type SmtpReply } from './smtp-connection.ts';
import { SmtpError } from './smtp-error.ts';

export interface SendRequest {
  server: MailServer;
  login: MailLogin;
  from: string;
  /** Everybody, those of Cc and Bcc too. */
  to: readonly string[];
  raw: Buffer;
  sockets?: MailSockets;
  timeoutMs?: number;
  /** Throws when the mail must not go out. Asked again before every step that matters. */
  assertCurrent?(): void | Promise<void>;
  /** Called before the first byte of the message leaves. */
  onLeave?(): void;
}

export interface SendResult {
  accepted: string[];
  rejected: string[];
}

const partingMs = 5 * secondMs;
const pieceBytes = 64 * 1024;

/**
 * Sends one message, once. A `McpTransportError` that was `sent` means that nobody knows; after any other failure the
 * message did not go out.
 */
export async function sendMail(request: SendRequest): Promise<SendResult> {
  const { server, sockets, timeoutMs, assertCurrent = () => {} } = request;
  await assertCurrent();
  const connection = await SmtpConnection.open(server, sockets, timeoutMs);
  try {
    const mechanisms = await greet(connection, sockets);
    await assertCurrent();
    await logIn(connection, request.login, mechanisms);
    await connection.expect(250, 'from', `MAIL FROM:<${pathOf(request.from)}>`);
    const result = await nameRecipients(connection, request.to);
    await assertCurrent();
    await connection.expect(354, 'data', 'DATA');
    await assertCurrent();
    request.onLeave?.();
    await deliver(connection, request.raw);
    await part(connection, 'QUIT');
    return result;
  } finally {
    connection.destroy();
  }
}

/** Gives the ways to log in that the server offers over the encrypted connection. */
async function greet(connection: SmtpConnection, sockets?: MailSockets): Promise<string[]> {
  const { server, ehloName } = connection;
  const greeting = await connection.reply();
  if (greeting.code !== 220) throw new SmtpError(greeting.code, 'connect');
  let { lines } = await connection.expect(250, 'connect', `EHLO ${ehloName}`);
  if (server.tls === 'starttls') {
    const isOffered = lines.some((line) => /^STARTTLS\b/i.test(line));
    if (!isOffered || (await connection.send('STARTTLS')).code !== 220) {
      throw new McpTransportError(`${server.host} does not offer an encrypted connection (STARTTLS).`);
    }
    await connection.upgrade(sockets);
    ({ lines } = await connection.expect(250, 'connect', `EHLO ${ehloName}`));
  }
  const offer = lines.find((line) => /^AUTH[ =]/i.test(line)) ?? '';
  return offer.toUpperCase().split(/[ =]/).slice(1);
}

async function logIn(connection: SmtpConnection, { user, password }: MailLogin, mechanisms: string[]): Promise<void> {
  const base64 = (text: string) => Buffer.from(text).toString('base64');
  let reply: SmtpReply;
  if (mechanisms.includes('PLAIN') || !mechanisms.includes('LOGIN')) {
    reply = await connection.send(`AUTH PLAIN ${base64(`\0${user}\0${password}`)}`);
  } else {
    reply = await connection.send('AUTH LOGIN');
    if (reply.code === 334) reply = await connection.send(base64(user));
    if (reply.code === 334) reply = await connection.send(base64(password));
  }
  if ([535, 534, 530].includes(reply.code)) {
    throw new ReconnectNeeded('The mail server refused the login – check the address and the app password.');
  }
  if (reply.code !== 235) throw new SmtpError(reply.code, 'auth');
}

async function nameRecipients(connection: SmtpConnection, recipients: readonly string[]): Promise<SendResult> {
  const result: SendResult = { accepted: [], rejected: [] };
  let refusal = 0;
  for (const recipient of recipients) {
    const { code } = await connection.send(`RCPT TO:<${pathOf(recipient)}>`);
    const isAccepted = code === 250 || code === 251;
    result[isAccepted ? 'accepted' : 'rejected'].push(recipient);
    if (!isAccepted) refusal = code;
  }
  if (result.accepted.length > 0) return result;
  await part(connection, 'RSET');
  throw new SmtpError(refusal, 'rcpt', result.rejected.join(', '));
}

async function deliver(connection: SmtpConnection, message: Buffer): Promise<void> {
  connection.assertInStep();
  let reply: SmtpReply;
  try {
    // From here on the server may have the message.
    for (const piece of dotStuffed(message)) await connection.write(piece);
    // Many servers look for spam first, and whoever gives up here never learns what became of the message.
    reply = await connection.reply(5);
  } catch (error) {
    throw withSent(error, true);
  }
  if (reply.code !== 250) throw new SmtpError(reply.code, 'data');
}

/** Whatever the server says to it changes nothing. */
async function part(connection: SmtpConnection, line: string): Promise<void> {
  await waitAtMost(partingMs, connection.send(line)).catch(() => {});
}

function pathOf(address: string): string {
  return asciiAddress(address.replace(/[<>\s\u0000-\u001f\u007f]/g, ''));
}

/**
 * The message as DATA wants it, in pieces, since it may hold files. Every line end becomes CRLF, so that no line of the
 * text can end the message.
 */
export function* dotStuffed(message: Buffer): Generator<Buffer> {
  for (let at = 0; at < message.length; ) {
    const end = message.indexOf('\n', at + pieceBytes) + 1 || message.length;
    const lines = message.toString('latin1', at, end).split(/\r\n|\r|\n/);
    if (lines.at(-1) === '') lines.pop();
    yield Buffer.from(lines.map((line) => `${line.startsWith('.') ? '.' : ''}${line}\r\n`).join(''), 'latin1');
    at = end;
  }
  yield Buffer.from('.\r\n');
}
