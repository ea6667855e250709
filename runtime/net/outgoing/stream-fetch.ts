import { Agent as HttpAgent, request as httpRequest, type IncomingMessage } from 'node:http';
import { Agent as HttpsAgent, request as httpsRequest } from 'node:https';
import type { LookupFunction } from 'node:net';

const endGraceMs = 100;
// Most servers close a connection that was idle for five seconds. A request that crosses with that is lost, and nobody
// can tell whether it had an effect. So the client closes first.
const reuse = { keepAlive: true, timeout: 3000, scheduling: 'lifo' } as const;
const httpAgent = new HttpAgent(reuse);
const httpsAgent = new HttpsAgent(reuse);

export interface ModelRequestInit {
  method?: string;
  headers?: Record<string, string>;
  body?: string | Uint8Array;
  signal?: AbortSignal;
  /** For a client that would follow redirects unless told. */
  redirect?: 'error' | 'manual';
  /** Finds the server's address, instead of the system. */
  lookup?: LookupFunction;
}

/** The part of `fetch` that calls to models need. */
export type ModelFetch = (url: string, init: ModelRequestInit) => Promise<Response>;

/**
 * Follows no redirect and sets no time limit. The built-in `fetch` gives up after five silent minutes, which a local
 * model may well spend on reading a long prompt.
 */
export function streamFetch(url: string, init: ModelRequestInit = {}): Promise<Response> {
  return new Promise((resolve, reject) => {
    const { method = 'GET', body, signal, lookup } = init;
    const headers = { ...(body !== undefined && { 'Content-Length': Buffer.byteLength(body) }), ...init.headers };
    const isSecure = url.startsWith('https:');
    const send = isSecure ? httpsRequest : httpRequest;
    // A kept connection may lead where the given lookup would not.
    const agent = !lookup && (isSecure ? httpsAgent : httpAgent);
    signal?.throwIfAborted();
    let received: IncomingMessage | undefined;
    const request = send(url, { method, headers, lookup, agent }, (answer) => {
      received = answer;
      try {
        resolve(toResponse(answer, method));
      } catch (error) {
        answer.destroy();
        reject(error);
      }
    });
    // Not Node's own `signal` option: aborted just as an answer ends, it raises an error that nobody can catch.
    const abort = () => {
      reject(signal?.reason);
      (received ?? request).destroy();
    };
    signal?.addEventListener('abort', abort);
    request.on('error', reject);
    request.on('close', () => {
      signal?.removeEventListener('abort', abort);
      // A server that switches protocols ends the request with neither an answer nor an error.
      reject(new Error('The connection closed without an answer.'));
    });
    request.end(body);
  });
}

function toResponse(answer: IncomingMessage, method: string): Response {
  const status = answer.statusCode ?? 502;
  const headers = Object.entries(answer.headers).map(([name, value]): [string, string] => [name, String(value)]);
  const isEmpty = method === 'HEAD' || [204, 205, 304].includes(status);
  const chunks: AsyncIterator<Buffer> = answer[Symbol.asyncIterator]();
  if (isEmpty) void release(answer, chunks);
  return new Response(isEmpty ? null : bodyStream(answer, chunks), { status, headers });
}

function bodyStream(answer: IncomingMessage, chunks: AsyncIterator<Buffer>): ReadableStream<Uint8Array> {
  return new ReadableStream({
    async pull(controller) {
      const { done, value } = await chunks.next();
      if (done) controller.close();
      else controller.enqueue(value);
    },
    cancel: () => void release(answer, chunks),
  });
}

/** A stream's end comes just after its last event. Read to there, its connection serves the turn's next request. */
async function release(answer: IncomingMessage, chunks: AsyncIterator<Buffer>): Promise<void> {
  const timer = setTimeout(() => answer.destroy(), endGraceMs).unref();
  try {
    while (!(await chunks.next()).done);
  } catch {
    // The connection is gone, which releases it too.
  }
  clearTimeout(timer);
}
