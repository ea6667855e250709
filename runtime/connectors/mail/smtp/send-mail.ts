import type { Socket } from 'node:net';
import type { MailServer } from '../../../../common/connectors/mailbox-settings.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { waitAtMost } from '../../../../common/time/wait-at-most.ts';
import { ReconnectNeeded } from '../../../outside/reconnect-needed.ts';
import { McpTransportError } from '../../mcp/mcp-errors.ts';
import type { MailLogin, MailSockets } from '../mail-server.ts';
import { asciiAddress } from '../mime/mail-address.ts';
import { ImapLineReader } from '../wire/line-reader.ts';
import { openMailSocket, upgradeToTls, writeSocket } from '../wire/mail-socket.ts';
import { answerInTime, answerMs, mailTransportError, withSent } from '../wire/mail-transport-error.ts';

const maxReplyLines = 500;
const sliceBytes = 64 * 1024;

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

/** Where in the conversation the server refused. */
type SmtpStage = 'connect' | 'auth' | 'from' | 'rcpt' | 'data';

/** The server refused, so nothing was sent. */
export class SmtpError extends Error {
  override readonly name = 'SmtpError';

  constructor(
    readonly code: number,
    stage: SmtpStage,
    recipients?: string,
  ) {
    super(smtpErrorText(code, stage, recipients));
  }
}

function smtpErrorText(code: number, stage: SmtpStage, recipients = ''): string {
  if (code === 421) return 'The mail server is not available right now – try again later.';
  if (code >= 450 && code <= 459) return 'The mail server could not take the message right now – try again later.';
  // Of a recipient, 552 says that their mailbox is full.
  if (stage === 'rcpt') return `The mail server refused the recipient ${recipients} (SMTP ${code}).`;
  if (code === 552 || code === 523) return 'The message is too large for the mail server.';
  if (stage === 'from') {
    return `The mail server refused the sender address (SMTP ${code}) – it must be the mailbox's own address.`;
  }
  if (stage === 'data') {
    return `The mail server refused the message (SMTP ${code}) – it may look like spam or break a rule of the server.`;
  }
  return `The mail server refused the request (SMTP ${code}).`;
}

interface SmtpReply {
  code: number;
  lines: string[];
}

/** One command and its reply at a time. Whatever fails here is a `McpTransportError` that was not sent. */
class SmtpConnection {
  #reader: ImapLineReader;

  static async open(server: MailServer, sockets?: MailSockets, timeoutMs?: number): Promise<SmtpConnection> {
    return new SmtpConnection(await openMailSocket(server, sockets), server, timeoutMs);
  }

  private constructor(
    private socket: Socket,
    readonly server: MailServer,
    private readonly timeoutMs?: number,
  ) {
    this.#reader = new ImapLineReader(socket);
  }

  /** `patience`: how many times as long as usual the server may take. */
  reply(patience = 1): Promise<SmtpReply> {
    return this.#inTime(this.readReply(), patience);
  }

  async readReply(): Promise<SmtpReply> {
    const lines: string[] = [];
    while (lines.length < maxReplyLines) {
      const [, code, separator, text = ''] = /^(\d{3})([ -]?)(.*)$/s.exec(await this.#reader.line()) ?? [];
      if (!code) break;
      lines.push(text);
      if (separator !== '-') return { code: Number(code), lines };
    }
    throw this.#confused();
  }

  async send(line: string): Promise<SmtpReply> {
    await this.write(Buffer.from(`${line}\r\n`));
    return this.reply();
  }

  /** Any other reply is a refusal. */
  async expect(code: number, stage: SmtpStage, line: string): Promise<SmtpReply> {
    const reply = await this.send(line);
    if (reply.code !== code) throw new SmtpError(reply.code, stage);
    return reply;
  }

  /** In slices, so that only a server that stops reading is too slow. */
  async write(bytes: Buffer): Promise<void> {
    this.assertInStep();
    for (let at = 0; at < bytes.length; at += sliceBytes) {
      await this.#inTime(writeSocket(this.socket, bytes.subarray(at, at + sliceBytes)));
    }
  }

  /** A reply that nobody waits for would be taken for the answer to the next command, and a refusal for a success. */
  assertInStep(): void {
    if (this.#reader.isAhead) throw this.#confused();
  }

  async upgrade(sockets?: MailSockets): Promise<void> {
    await this.#reader.detach();
    this.socket = await upgradeToTls(this.socket, this.server, sockets);
    this.#reader = new ImapLineReader(this.socket);
  }

  /** How this side calls itself: by its address. */
  get ehloName(): string {
    const address = this.socket.localAddress?.replace(/^::ffff:/i, '') ?? '127.0.0.1';
    return address.includes(':') ? `[IPv6:${address}]` : `[${address}]`;
  }

  destroy(): void {
    this.socket.destroy();
  }

  async #inTime<T>(work: Promise<T>, patience = 1): Promise<T> {
    try {
      return await answerInTime(work, this.server.host, patience * (this.timeoutMs ?? answerMs));
    } catch (error) {
      throw mailTransportError(error, this.server.host);
    }
  }

  #confused(): McpTransportError {
    return new McpTransportError(`${this.server.host} did not answer like a mail server.`);
  }
}
