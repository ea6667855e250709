import type { Socket } from 'node:net';
import type { MailServer } from '../../../storage/connectors/connector.ts';
import { McpTransportError } from '../../mcp/mcp-errors.ts';
import type { MailSockets } from '../mail-server.ts';
import { ImapLineReader } from '../wire/line-reader.ts';
import { openMailSocket, upgradeToTls, writeSocket } from '../wire/mail-socket.ts';
import { answerInTime, answerMs, mailTransportError } from '../wire/mail-transport-error.ts';
import { SmtpError, type SmtpStage } from './smtp-error.ts';

export interface SmtpReply {
  code: number;
  lines: string[];
}

const maxReplyLines = 500;
const sliceBytes = 64 * 1024;

/** One command and its reply at a time. Whatever fails here is a `McpTransportError` that was not sent. */
export class SmtpConnection {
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
