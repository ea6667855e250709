import { once } from 'node:events';
import type { IncomingMessage, Server, ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { asObject, asObjects, asText, isPlainObject, tryParseJson } from '../../../common/json.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { newToken } from '../../../machine/companies/new-token.ts';
import { HttpError, sendHttpError, sendJson } from '../../net/incoming/answers.ts';
import { boundedServer, countAsKnown } from '../../net/incoming/bounded-server.ts';
import { readRequestBody } from '../../net/incoming/read-json-body.ts';
import { streamFetch } from '../../net/outgoing/stream-fetch.ts';
import { rpcFailure } from '../../tools/mcp/json-rpc.ts';

const maxBody = 4 * mebibyte;
const keepAliveMs = 20 * secondMs;
const passedOn = ['content-type', 'accept', 'mcp-session-id', 'mcp-protocol-version', 'last-event-id'];
const passedBack = ['content-type', 'mcp-session-id', 'www-authenticate'];

/**
 * An agent learns its MCP server once for a session, but the runtime's tools are leased for one run. This gives
 * each session a lasting address and relays to the lease of the run that is under way.
 */
export class McpAddresses {
  readonly #routes = new Map<string, HubLease | undefined>();
  #server?: Promise<Server>;

  /** A new route, which refuses until it is bound. */
  async endpoint(): Promise<{ key: string; url: string }> {
    this.#server ??= this.#listen();
    const { port } = (await this.#server).address() as AddressInfo;
    const key = newToken('runtime');
    this.#routes.set(key, undefined);
    return { key, url: `http://127.0.0.1:${port}/mcp/${key}` };
  }

  bind(key: string | undefined, lease?: HubLease): void {
    if (key && this.#routes.has(key)) this.#routes.set(key, lease);
  }

  /** Leaves a later run's lease in place. */
  unbind(key: string | undefined, lease?: HubLease): void {
    if (key && this.#routes.get(key) === lease) this.bind(key);
  }

  drop(key: string | undefined): void {
    if (key) this.#routes.delete(key);
  }

  async close(): Promise<void> {
    const starting = this.#server;
    this.#server = undefined;
    this.#routes.clear();
    const server = await starting?.catch(() => {});
    server?.close().closeAllConnections();
  }

  async #listen(): Promise<Server> {
    const server = boundedServer({}, (request, response) => void this.#serve(request, response));
    try {
      await once(server.listen(0, '127.0.0.1'), 'listening');
      return server.unref();
    } catch (error) {
      this.#server = undefined;
      throw error;
    }
  }

  async #serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    response.setHeader('Connection', 'close').setHeader('Cache-Control', 'no-store');
    if (request.headers.origin !== undefined) return sendJson(response, 403, failure(-32600, 'Origin not allowed.'));
    if (request.method !== 'POST') {
      response.writeHead(405, { Allow: 'POST', 'Content-Length': 0 }).end();
      return;
    }
    const lease = this.#routes.get(/^\/mcp\/([\w-]{32,128})\/?(?:\?|$)/.exec(request.url ?? '')?.[1] ?? '');
    if (!lease) {
      const body = failure(-32001, 'No Tamsel turn is running for this session.');
      return sendJson(response, 401, body, { 'WWW-Authenticate': 'Bearer' });
    }
    countAsKnown(request.socket);
    try {
      await relayToHub(request, response, lease);
    } catch (error) {
      const tooLarge = error instanceof HttpError && error.status === 413;
      if (response.headersSent) response.destroy();
      else if (tooLarge) sendHttpError(response, error, failure(-32600, 'Request too large.'));
      else sendJson(response, 502, failure(-32603, 'The Tamsel tool hub did not answer.'));
    }
  }
}

function failure(code: number, message: string) {
  return rpcFailure(null, code, message);
}

interface HubLease {
  url: string;
  token: string;
}

/** Hands one request of an agent to the runtime's MCP server, and its answer back. */
async function relayToHub(request: IncomingMessage, response: ServerResponse, lease: HubLease) {
  const body = (await readRequestBody(request, maxBody)).toString();
  const gone = new AbortController();
  response.once('close', () => gone.abort());
  const headers = { ...picked(passedOn, (name) => request.headers[name]), authorization: `Bearer ${lease.token}` };
  // Gemini CLI gives up on an answer that has not begun after a minute. JSON may begin with blanks.
  const keepAlive = setInterval(() => {
    if (!response.headersSent) response.writeHead(200, { 'Content-Type': 'application/json' });
    response.write(' ');
  }, keepAliveMs).unref();
  try {
    const answer = await streamFetch(lease.url, { method: 'POST', headers, body, signal: gone.signal });
    const text = withReadableResult(await answer.text());
    if (answer.status >= 300 && answer.status < 400) throw new Error('Redirects are not followed.');
    const back = picked(passedBack, (name) => answer.headers.get(name));
    if (!response.headersSent)
      response.writeHead(answer.status, { ...back, 'Content-Length': Buffer.byteLength(text) });
    response.end(text);
  } finally {
    clearInterval(keepAlive);
  }
}

/** Gemini CLI takes a result whose text is JSON for structured content, and fails the call unless that is an object. */
function withReadableResult(answer: string): string {
  const message = tryParseJson(answer);
  const [first] = asObjects(asObject(asObject(message).result).content);
  const value = tryParseJson(asText(first?.text));
  if (!first || value === undefined || isPlainObject(value)) return answer;
  first.text = `Result:\n${first.text}`;
  return JSON.stringify(message);
}

function picked(names: string[], read: (name: string) => unknown): Record<string, string> {
  return Object.fromEntries(names.map((name) => [name, asText(read(name))]).filter(([, value]) => value));
}
