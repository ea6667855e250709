import { setTimeout as delay } from 'node:timers/promises';
import { OstrelError } from '../../../../common/errors.ts';
import { asObject, asText, type JsonObject } from '../../../../common/json.ts';
import { raceAbort } from '../../../../common/race-abort.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { tryParseUrl } from '../../../../common/web-hosts.ts';
import { discardBody, readErrorBody } from '../../../models/http/read-body.ts';
import { isMoved } from '../../../net/outgoing/redirects.ts';
import { isPlainLoopback, lanOrigin } from '../../../net/outgoing/safe-url.ts';
import type { ModelFetch, ModelRequestInit } from '../../../net/outgoing/stream-fetch.ts';
import { ReconnectNeeded } from '../../../outside/reconnect-needed.ts';
import { HttpStatusError, McpAuthRequired, McpTransportError, type RpcFault, SessionExpired } from '../mcp-errors.ts';
import type { IncomingHandler, McpRequest, McpResponse, McpWire } from '../mcp-wire.ts';
import { parseAppJson } from '../parse-app-json.ts';
import {
  type Awaited,
  BrokenConnection,
  closedEarly,
  mediaType,
  networkFailure,
  noAnswer,
  readEventAnswer,
  readJsonAnswer,
  unreadable,
} from './read-answer.ts';
import { SseParser } from './sse-parser.ts';

const maxFaultBytes = 64 * 1024;
/** Invalid request, and the code that servers give what has no other. */
const vagueCodes = [-32600, -32000];

// How a `WWW-Authenticate` header is read.
const maxHeaderChars = 8192;
const tokenChars = /[\w!#$%&'*+.^`|~-]+/y;
const blanks = /[ \t]*/y;
const gaps = /[ \t,]*/y;
const quoted = /"((?:[^"\\]|\\.)*)"/sy;
const unquoted = /[^ \t,]*/y;

const protocolNames = new Set([
  'accept',
  'content-type',
  'content-length',
  'host',
  'mcp-session-id',
  'mcp-protocol-version',
  'mcp-method',
  'mcp-name',
]);
const headerName = /^[\w!#$%&'*+.^`|~-]+$/;
/** What Node sends; it refuses a request with any other value. */
const headerValue = /^[\t\x20-\x7e\x80-\xff]*$/;
const plainValue = /^[!-~]([ -~]*[!-~])?$/;

export interface McpHttpTarget {
  url: string;
  /** The origin of a plain address on the home network that the person typed in for this app. */
  home?: string;
  /** Asked anew for every request. */
  headers?(): Promise<Record<string, string>>;
}

interface HttpTransportOptions {
  incoming: IncomingHandler;
  fetch: ModelFetch;
}

const deliveryMs = 15 * secondMs;
const farewellMs = 5 * secondMs;
const maxRedirects = 2;
const maxResumptions = 3;
const firstResumeMs = secondMs;
const longestResumeMs = 5 * secondMs;
const sessionIdForm = /^[!-~]{1,1024}$/;
const eventIdForm = /^(?! )[ -~]{1,1024}(?<! )$/;

/** An app that is reached over HTTP. No stream stays open between requests. */
export class McpHttpTransport implements McpWire {
  /** Moves with the app's redirects, but never to another origin. */
  #url: URL;
  #session: HttpSession = {};
  /** The app's own headers, as the last request had them. */
  #headers: Record<string, string> = {};
  #closed = false;

  /** Throws when the target's address is not allowed. */
  constructor(
    private readonly target: McpHttpTarget,
    private readonly options: HttpTransportOptions,
  ) {
    this.#url = appAddress(target);
  }

  async send(message: McpRequest, signal: AbortSignal, toolCall: boolean): Promise<McpResponse> {
    if (this.#closed) throw new McpTransportError('The connection to the app is closed.');
    try {
      return await this.#exchange(message, signal, toolCall);
    } catch (error) {
      throw signal.aborted ? signal.reason : error;
    }
  }

  async deliver(message: JsonObject): Promise<void> {
    if (this.#closed) return;
    await discardBody(await this.#post(message, AbortSignal.timeout(deliveryMs), false));
  }

  negotiated(version: string): void {
    this.#session = { ...this.#session, version };
  }

  reset(): void {
    this.#session = {};
  }

  hint(): undefined {}

  async close(): Promise<void> {
    if (this.#closed) return;
    this.#closed = true;
    const session = this.#session;
    this.reset();
    if (!session.id) return;
    try {
      // Headers asked for now could renew a token that the runtime, on its way out, no longer stores.
      const headers = { ...this.#headers, ...sessionHeaders(session) };
      const signal = AbortSignal.timeout(farewellMs);
      await discardBody(await this.options.fetch(this.#url.href, { method: 'DELETE', headers, signal }));
    } catch {
      // The app forgets the session by itself in time.
    }
  }

  async #exchange(message: McpRequest, signal: AbortSignal, toolCall: boolean): Promise<McpResponse> {
    const opens = message.method === 'initialize';
    if (opens) this.reset();
    const answer = await this.#post(message, signal, toolCall);
    if (opens) {
      const id = answer.headers.get('mcp-session-id') ?? '';
      this.#session = sessionIdForm.test(id) ? { id } : {};
    }

    const awaited = { id: message.id, sent: toolCall, incoming: this.options.incoming };
    const type = mediaType(answer);
    const isEmpty = answer.status === 202 || answer.status === 204;
    if (!isEmpty && type === 'text/event-stream') return this.#followStream(answer, awaited, signal);
    if (!isEmpty && (!type || type === 'application/json' || type.endsWith('+json'))) {
      return readJsonAnswer(answer, awaited);
    }
    await discardBody(answer);
    throw isEmpty ? noAnswer(awaited) : unreadable(awaited);
  }

  async #post(message: JsonObject, signal: AbortSignal, toolCall: boolean): Promise<Response> {
    const body = JSON.stringify(message);
    for (let moves = 0; ; moves++) {
      const session = this.#session;
      const headers = {
        ...(await this.#ownHeaders(signal)),
        accept: 'application/json, text/event-stream',
        'content-type': 'application/json',
        ...messageHeaders(message, session),
      };
      const answer = await this.#fetch({ method: 'POST', headers, body, signal }, toolCall);
      if (answer.ok) return answer;
      if (!isMoved(answer.status)) throw await refusalOf(answer, message, session, toolCall);
      await discardBody(answer);
      const next = tryParseUrl(answer.headers.get('location') || 'none:', this.#url.href);
      if (moves === maxRedirects || next?.origin !== this.#url.origin) {
        throw new McpTransportError('The app moved to another address.');
      }
      next.hash = '';
      this.#url = next;
    }
  }

  /** A token's renewal may take long: the request does not wait for it beyond its own end. */
  async #ownHeaders(signal: AbortSignal): Promise<Record<string, string>> {
    this.#headers = await raceAbort(signal, targetHeaders(this.target));
    return this.#headers;
  }

  async #fetch(init: ModelRequestInit, toolCall: boolean): Promise<Response> {
    try {
      return await this.options.fetch(this.#url.href, init);
    } catch (error) {
      throw networkFailure(error, toolCall);
    }
  }

  /** A stream that ends or breaks off before the response is taken up again after its last event. */
  async #followStream(first: Response, awaited: Awaited, signal: AbortSignal): Promise<McpResponse> {
    let answer: Response | undefined = first;
    let eventId: string | undefined;
    let waitMs = firstResumeMs;
    for (let resumptions = 0; ; resumptions++) {
      const parser = new SseParser();
      let failure = closedEarly(awaited);
      try {
        const response = answer && (await readEventAnswer(answer, parser, awaited));
        if (response) return response;
      } catch (error) {
        if (!(error instanceof BrokenConnection)) throw error;
        failure = error;
      }
      eventId = parser.lastEventId ?? eventId;
      waitMs = parser.retry ?? waitMs;
      if (!eventId || !eventIdForm.test(eventId) || resumptions === maxResumptions) throw failure;
      await delay(Math.min(waitMs, longestResumeMs), undefined, { signal, ref: false });
      answer = await this.#resume(eventId, signal);
      if (answer && !isEventStream(answer)) {
        await discardBody(answer);
        throw closedEarly(awaited);
      }
    }
  }

  /** Gives nothing when the app cannot be asked just now. The request itself did reach it. */
  async #resume(eventId: string, signal: AbortSignal): Promise<Response | undefined> {
    const own = { accept: 'text/event-stream', 'last-event-id': eventId, ...sessionHeaders(this.#session) };
    try {
      const headers = { ...(await this.#ownHeaders(signal)), ...own };
      return await this.options.fetch(this.#url.href, { headers, signal });
    } catch {
      return undefined;
    }
  }
}

function isEventStream(answer: Response): boolean {
  return answer.ok && mediaType(answer) === 'text/event-stream';
}

/** The app's address as requests use it. Throws, in words for the person, when it is not allowed. */
function appAddress({ url: address, home }: Pick<McpHttpTarget, 'url' | 'home'>): URL {
  const url = tryParseUrl(address);
  if (!url) throw new McpTransportError('The app address is not a valid web address.');
  if (url.username || url.password) {
    throw new McpTransportError('The app address may not contain a user name or password.');
  }
  const lan = lanOrigin(url);
  if (url.protocol !== 'https:' && !isPlainLoopback(url) && (!lan || lan !== home)) {
    throw new McpTransportError(
      lan
        ? 'Plain http:// works only for a home address you added yourself: remove this app, then add it in Settings › Apps › Add by address.'
        : 'The app address must start with https://.',
    );
  }
  url.hash = '';
  return url;
}

/** What an answer with an error status means for the message. `session` is the one that the message was sent in. */
async function refusalOf(
  answer: Response,
  message: JsonObject,
  session: HttpSession,
  toolCall: boolean,
): Promise<Error> {
  const { status } = answer;
  const demand = authRequiredFor(status, answer.headers.get('www-authenticate'));
  const isRequest = message.method !== undefined && message.id !== undefined;
  const inSession = isRequest && session.id !== undefined && statelessVersion(message) === undefined;
  if (demand || (status === 404 && inSession)) {
    await discardBody(answer);
    return demand ?? new SessionExpired();
  }
  const rpc = await readFault(answer);
  if (status === 400 && inSession && (!rpc || vagueCodes.includes(rpc.code))) return new SessionExpired();
  return new HttpStatusError(status, { rpc, sent: toolCall && status >= 500 });
}

async function readFault(answer: Response): Promise<RpcFault | undefined> {
  if (!mediaType(answer).includes('json')) {
    await discardBody(answer);
    return undefined;
  }
  const { code, data } = asObject(asObject(parseAppJson(await readErrorBody(answer, maxFaultBytes))).error);
  return typeof code === 'number' ? { code, data } : undefined;
}

/** One way to sign in that a server offers in its `WWW-Authenticate` header. */
interface AuthChallenge {
  /** In lower case, as the parameters' names are. */
  scheme: string;
  params: Map<string, string>;
}

/** The sign-in that an answer asks for. A 403 asks for one only when the scopes did not reach. */
function authRequiredFor(status: number, header: string | null): McpAuthRequired | undefined {
  if (status !== 401 && status !== 403) return undefined;
  const challenges = parseAuthChallenges(header ?? '');
  const params = (challenges.find(({ scheme }) => scheme === 'bearer') ?? challenges[0])?.params;
  const param = (name: string, max: number) => {
    const value = (params?.get(name) ?? '').replace(/[\u0000-\u001f\u007f]/g, '').trim();
    return firstChars(value, max) || undefined;
  };
  const error = param('error', 64);
  if (status === 403 && error !== 'insufficient_scope') return undefined;
  const resourceMetadata = param('resource_metadata', 2048);
  return new McpAuthRequired(status, { resourceMetadata, scope: param('scope', 2048), error });
}

function parseAuthChallenges(header: string): AuthChallenge[] {
  const text = header.slice(0, maxHeaderChars);
  const challenges: AuthChallenge[] = [];
  let at = 0;
  const take = (pattern: RegExp): RegExpExecArray | null => {
    pattern.lastIndex = at;
    const match = pattern.exec(text);
    at += match?.[0].length ?? 0;
    return match;
  };

  for (take(gaps); at < text.length; take(gaps)) {
    const name = take(tokenChars)?.[0].toLowerCase();
    if (!name) {
      at++;
      continue;
    }
    take(blanks);
    const params = challenges.at(-1)?.params;
    if (text[at] !== '=' || !params) {
      challenges.push({ scheme: name, params: new Map() });
      continue;
    }
    at++;
    take(blanks);
    const value = text[at] === '"' ? take(quoted)?.[1]?.replace(/\\(.)/gs, '$1') : take(unquoted)?.[0];
    if (value === undefined) break;
    if (!params.has(name)) params.set(name, value);
  }
  return challenges;
}

type Headers = Record<string, string>;

/** What the app gave to `initialize`. */
interface HttpSession {
  id?: string;
  version?: string;
}

/** The app's own headers. Names in lower case, so that a later one replaces an earlier one. */
async function targetHeaders(target: McpHttpTarget): Promise<Headers> {
  const headers: Headers = { 'user-agent': 'Tamsel' };
  for (const [name, value] of Object.entries((await ask(target)) ?? {})) {
    const key = name.toLowerCase();
    const isUsable = headerName.test(name) && typeof value === 'string' && headerValue.test(value);
    if (isUsable && !protocolNames.has(key)) headers[key] = value;
  }
  return headers;
}

async function ask(target: McpHttpTarget): Promise<Headers | undefined> {
  try {
    return await target.headers?.();
  } catch (error) {
    if (error instanceof ReconnectNeeded || error instanceof McpAuthRequired || error instanceof McpTransportError) {
      throw error;
    }
    const message = error instanceof OstrelError ? error.message : 'The request to the app could not be prepared.';
    throw new McpTransportError(message, { cause: error });
  }
}

/** The version that a message of the stateless protocol carries itself. */
function statelessVersion({ params }: JsonObject): string | undefined {
  const version = asObject(asObject(params)._meta)['io.modelcontextprotocol/protocolVersion'];
  return typeof version === 'string' ? version : undefined;
}

function messageHeaders(message: JsonObject, session: HttpSession): Headers {
  const version = statelessVersion(message);
  if (version === undefined) return sessionHeaders(session);
  const method = asText(message.method);
  const name = message.id === undefined ? '' : subjectOf(method, asObject(message.params));
  return {
    'mcp-protocol-version': version,
    ...(method && { 'mcp-method': asHeaderValue(method) }),
    ...(name && { 'mcp-name': asHeaderValue(name) }),
  };
}

function sessionHeaders({ id, version }: HttpSession): Headers {
  return { ...(version && { 'mcp-protocol-version': version }), ...(id && { 'mcp-session-id': id }) };
}

function subjectOf(method: string, { name, uri }: JsonObject): string {
  if (method === 'tools/call' || method === 'prompts/get') return asText(name);
  return method === 'resources/read' ? asText(uri) : '';
}

function asHeaderValue(text: string): string {
  return plainValue.test(text) ? text : `=?base64?${Buffer.from(text).toString('base64')}?=`;
}
