import { type OutgoingHttpHeaders, type ServerResponse, STATUS_CODES } from 'node:http';
import type { Duplex } from 'node:stream';
import type { ErrorCode } from '../../../common/errors.ts';

export const securityHeaders = { 'X-Content-Type-Options': 'nosniff', 'Referrer-Policy': 'no-referrer' };

const lingerMs = 2000;

/** A refusal with its status. A route throws it; whoever catches it gives the body its shape. */
export class HttpError extends Error {
  override readonly name = 'HttpError';

  constructor(
    readonly status: number,
    readonly code: ErrorCode,
    message: string,
    readonly headers: OutgoingHttpHeaders = {},
  ) {
    super(message);
  }
}

export function requireMethod(method: string | undefined, allowed: string[], text = 'Method not allowed.'): void {
  if (!allowed.includes(method ?? '')) throw new HttpError(405, 'bad_request', text, { Allow: allowed.join(', ') });
}

export function sendJson(response: ServerResponse, status: number, value: unknown, headers?: OutgoingHttpHeaders) {
  if (!response.headersSent) response.end(writeJsonHead(response, status, value, headers));
}

export function sendHttpError(
  response: ServerResponse,
  { status, code, message, headers }: HttpError,
  body: unknown = { error: { code, message } },
): void {
  if (status !== 413 || response.headersSent) {
    sendJson(response, status, body, headers);
    return;
  }
  // Closing on a client that is still sending resets the connection, and it never sees the answer.
  // So what it sends is thrown away for a moment first.
  response.write(writeJsonHead(response, status, body, { Connection: 'close' }));
  const cutOff = setTimeout(() => response.destroy(), lingerMs).unref();
  response.once('close', () => clearTimeout(cutOff));
  if (response.req.readableEnded) response.end();
  else response.req.once('end', () => response.end()).resume();
}

/** Answers a socket that never became an HTTP response: a refused upgrade, a malformed request. */
export function refuseSocket(socket: Duplex, status: number): void {
  const head = `HTTP/1.1 ${status} ${STATUS_CODES[status] ?? 'Error'}\r\nConnection: close\r\nContent-Length: 0\r\n\r\n`;
  if (socket.writable) socket.end(head, () => socket.destroy());
  else socket.destroy();
}

/** Gives the body that belongs to the head. */
function writeJsonHead(
  response: ServerResponse,
  status: number,
  value: unknown,
  headers?: OutgoingHttpHeaders,
): string {
  const encoded = tryEncode(value);
  const text = encoded ?? JSON.stringify({ error: { code: 'internal', message: 'Response could not be encoded.' } });
  response.writeHead(encoded === undefined ? 500 : status, {
    ...securityHeaders,
    'Content-Type': 'application/json; charset=utf-8',
    'Cache-Control': 'no-store',
    'Content-Length': Buffer.byteLength(text),
    ...headers,
  });
  return text;
}

function tryEncode(value: unknown): string | undefined {
  try {
    return JSON.stringify(value ?? null);
  } catch {
    return undefined;
  }
}
