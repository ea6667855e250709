import type { Socket } from 'node:net';
import type { MailServer } from '../../../storage/connectors/connector.ts';
import { McpTransportError } from '../../mcp/mcp-errors.ts';
import type { MailSockets } from '../mail-server.ts';
import { ImapLineReader } from '../wire/line-reader.ts';
import { openMailSocket, upgradeToTls, writeSocket } from '../wire/mail-socket.ts';
import { answerInTime, mailTransportError } from '../wire/mail-transport-error.ts';
import { classifyResponse, type ImapResponse } from './classify-response.ts';
import { readResponse } from './read-response.ts';

export interface StartedConnection {
  socket: Socket;
  reader: ImapLineReader;
  /** None when the server has not said them yet. */
  caps: Set<string>;
}

/** Up to the greeting, or with STARTTLS up to the encrypted connection. */
export async function startConnection(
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
export function capabilitiesIn(response: ImapResponse): Set<string> | undefined {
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
