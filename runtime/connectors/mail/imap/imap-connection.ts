import type { Socket } from 'node:net';
import type { MailServer } from '../../../../common/connectors/mailbox-settings.ts';
import { deferred } from '../../../../common/deferred.ts';
import { SerialQueue } from '../../../../common/serial-queue.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { unrefTimers } from '../../../../common/time/timers.ts';
import { waitAtMost } from '../../../../common/time/wait-at-most.ts';
import { McpTransportError } from '../../mcp/mcp-errors.ts';
import type { MailSockets } from '../mail-server.ts';
import { ImapLineReader } from '../wire/line-reader.ts';
import { openMailSocket, upgradeToTls, writeSocket } from '../wire/mail-socket.ts';
import { answerInTime, answerMs, mailTransportError, noAnswer } from '../wire/mail-transport-error.ts';
import {
  classifyResponse,
  type ImapResponse,
  type TaggedResponse,
  type UntaggedResponse,
} from './classify-response.ts';
import { type CommandOptions, type CommandResult, ImapCommand } from './imap-command.ts';
import type { CommandPart } from './imap-strings.ts';
import { readResponse } from './read-response.ts';

export interface ImapOptions {
  sockets?: MailSockets;
  /** How long the server may take for each answer. */
  timeoutMs?: number;
  onUntagged?(response: UntaggedResponse): void;
  /** An open connection failed. */
  onClose?(): void;
}

interface IdleWait {
  /** Settles, never badly, when the server or `stop` ended it. */
  ended: Promise<unknown>;
  stop(): Promise<void>;
}

const maxAnswerBytes = 128 * mebibyte;
const logoutMs = 5 * secondMs;

/** Commands run one after another; a failed connection is never opened again. */
export class ImapConnection {
  caps: ReadonlySet<string>;
  readonly #socket: Socket;
  readonly #reader: ImapLineReader;
  readonly #queue = new SerialQueue();
  #sentCommands = 0;
  #current?: ImapCommand;
  /** What the reader had consumed when that began. */
  #consumed = 0;
  #closed = false;

  static async open(server: MailServer, options: ImapOptions = {}): Promise<ImapConnection> {
    const started = await startConnection(server, options.sockets, options.timeoutMs);
    const connection = new ImapConnection(started, server, options);
    void connection.#readAll();
    try {
      if (connection.caps.size === 0) await connection.capability();
      return connection;
    } catch (error) {
      connection.destroy();
      throw error;
    }
  }

  private constructor(
    { socket, reader, caps }: StartedConnection,
    readonly server: MailServer,
    private readonly options: ImapOptions,
  ) {
    this.#socket = socket;
    this.#reader = reader;
    this.caps = caps;
  }

  get isOpen(): boolean {
    return !this.#closed;
  }

  has(capability: string): boolean {
    return this.caps.has(capability.toUpperCase());
  }

  /** Texts are joined by blanks and go as they are: whatever comes from outside passes `imapString` first. */
  command(parts: CommandPart[], options: CommandOptions = {}): Promise<CommandResult> {
    return this.#queue.run(() => this.#run(parts, options));
  }

  async capability(): Promise<void> {
    await this.command(['CAPABILITY']);
  }

  /** What a continuation asked for. */
  answer(line: string): void {
    // A failed write also ends the reading, which tells the command.
    writeSocket(this.#socket, `${line}\r\n`).catch(() => {});
  }

  /** Waits for news of the selected folder. Other commands wait until it was stopped. */
  async idle(): Promise<IdleWait> {
    const begun = deferred<void>();
    const command = this.command(['IDLE'], { onCont: () => begun.resolve(), timeoutMs: 0 });
    await this.#inTime(Promise.race([begun.promise, command]));
    const ended = command.catch(() => {});
    const stop = async () => {
      if (!this.isOpen) return;
      await writeSocket(this.#socket, 'DONE\r\n').catch(() => {});
      await this.#inTime(ended);
    };
    return { ended, stop };
  }

  /** Does not wait long for a command that still runs. */
  async logout(): Promise<void> {
    if (this.isOpen) await waitAtMost(logoutMs, this.command(['LOGOUT'])).catch(() => {});
    this.destroy();
  }

  destroy(): void {
    this.#closed = true;
    this.#settle(this.#closedError());
    this.#socket.destroy();
  }

  async #run(parts: CommandPart[], options: CommandOptions): Promise<CommandResult> {
    if (this.#closed) throw this.#closedError();
    const { timeoutMs = this.options.timeoutMs ?? answerMs } = options;
    let timer: unknown;
    const allow = (patience = 1) => {
      unrefTimers.clear(timer);
      if (timeoutMs > 0) timer = unrefTimers.set(late, patience * timeoutMs);
    };
    // What is large takes long on a slow line, and its last slices still lie in this PC's buffers when they have "left".
    const onSlice = (isLast: boolean) => allow(isLast ? 5 : 1);
    const command = new ImapCommand(`T${++this.#sentCommands}`, { ...options, onSlice });
    this.#current = command;
    this.#consumed = this.#reader.consumed;
    const late = () => this.#fail(noAnswer(this.server.host, command.written));
    allow();
    const writing = command.write(this.#socket, parts, this.caps).catch((error) => {
      this.#fail(mailTransportError(error, this.server.host, true));
    });
    const outcome = await command.outcome;
    // A server may refuse before it has read everything. The rest must go out before the next command does.
    await writing;
    unrefTimers.clear(timer);
    if (outcome instanceof Error) throw outcome;
    return outcome;
  }

  async #readAll(): Promise<void> {
    try {
      for (;;) {
        const response = classifyResponse(await readResponse(this.#reader));
        this.#dispatch(response);
        if (this.#reader.consumed - this.#consumed > maxAnswerBytes) throw new Error('answer too large');
      }
    } catch (error) {
      this.#fail(this.#closed ? this.#closedError() : mailTransportError(error, this.server.host, true));
    }
  }

  #dispatch(response: ImapResponse): void {
    this.caps = capabilitiesIn(response) ?? this.caps;
    const command = this.#current;
    if (response.kind === 'cont') command?.goOn(response.text);
    else if (response.kind === 'untagged') {
      command?.untagged.push(response);
      if (response.type === 'BYE') this.#closed = true;
      this.options.onUntagged?.(response);
    } else if (command?.tag === response.tag) this.#settle(response);
  }

  #fail(error: Error): void {
    const wasInUse = !this.#closed || this.#current !== undefined;
    this.#closed = true;
    this.#settle(error);
    this.#socket.destroy();
    if (wasInUse) this.options.onClose?.();
  }

  #settle(answer: TaggedResponse | Error): void {
    const command = this.#current;
    this.#current = undefined;
    command?.end(answer);
  }

  /** What takes too long ends the connection: nobody can tell any more which answer belongs to what. */
  async #inTime(work: Promise<unknown>): Promise<void> {
    try {
      await answerInTime(work, this.server.host, this.options.timeoutMs);
    } catch (error) {
      if (error instanceof McpTransportError) this.#fail(error);
      throw error;
    }
  }

  #closedError(): McpTransportError {
    return new McpTransportError('The mail connection was closed.', { sent: this.#current?.written });
  }
}

interface StartedConnection {
  socket: Socket;
  reader: ImapLineReader;
  /** None when the server has not said them yet. */
  caps: Set<string>;
}

/** Up to the greeting, or with STARTTLS up to the encrypted connection. */
async function startConnection(
  server: MailServer,
  sockets?: MailSockets,
  timeoutMs?: number,
): Promise<StartedConnection> {
  const { host } = server;
  let socket = await openMailSocket(server, sockets);
  try {
    const reader = new ImapLineReader(socket);
    const greeting = classifyResponse(await answerInTime(readResponse(reader), host, timeoutMs));
    if (greeting.kind !== 'untagged' || !['OK', 'PREAUTH'].includes(greeting.type)) {
      throw new McpTransportError(`${host} did not greet like a mail server.`);
    }
    if (server.tls === 'implicit') return { socket, reader, caps: capabilitiesIn(greeting) ?? new Set() };

    await answerInTime(askForTls(socket, reader, host), host, timeoutMs);
    await reader.detach();
    socket = await upgradeToTls(socket, server, sockets);
    return { socket, reader: new ImapLineReader(socket), caps: new Set() };
  } catch (error) {
    socket.destroy();
    throw mailTransportError(error, host);
  }
}

/** The capabilities that a response carries, if it carries any. */
function capabilitiesIn(response: ImapResponse): Set<string> | undefined {
  if (response.kind === 'cont') return undefined;
  if (response.kind === 'untagged' && response.type === 'CAPABILITY') return wordSet(response.values.map(String));
  const [, words] = /^CAPABILITY (.*)$/is.exec(response.code ?? '') ?? [];
  return words === undefined ? undefined : wordSet(words.split(' '));
}

async function askForTls(socket: Socket, reader: ImapLineReader, host: string): Promise<void> {
  await writeSocket(socket, 'S0 STARTTLS\r\n');
  let answer = classifyResponse(await readResponse(reader));
  while (answer.kind !== 'tagged') answer = classifyResponse(await readResponse(reader));
  if (answer.status !== 'OK') {
    throw new McpTransportError(`${host} does not offer an encrypted connection (STARTTLS).`);
  }
}

function wordSet(words: string[]): Set<string> {
  return new Set(words.filter(Boolean).map((word) => word.toUpperCase()));
}
