import { attempt } from '../../../common/attempt.ts';
import { OstrelError } from '../../../common/errors.ts';
import { asObject, tryParseJson } from '../../../common/json.ts';
import { bodyWithin } from './bytes-within.ts';
import { isRedirect } from './redirects.ts';
import type { ModelFetch } from './stream-fetch.ts';

const usualMaxBytes = 512 * 1024;
const maxRedirects = 3;

interface ServerRequest {
  /** GET, or POST with a body, unless given. */
  method?: string;
  headers?: Record<string, string>;
  /** Fields without a value are left out. */
  form?: Record<string, string | undefined>;
  /** In place of a form. */
  json?: unknown;
  timeoutMs?: number;
  maxBytes?: number;
  fetch?: ModelFetch;
  /** Where a GET may be sent on to. Unless given, its own origin alone: it may carry a token. */
  allows?(address: URL): boolean;
}

/** A server answered with a status that is no success. */
export class HttpFailure extends Error {
  override readonly name = 'HttpFailure';

  constructor(
    readonly status: number,
    /** The short error code of the answer's body. */
    readonly code?: string,
  ) {
    super(`HTTP ${status}${code ? `, ${code}` : ''}`);
  }
}

export class UnreadableAnswer extends OstrelError {
  constructor(who: string) {
    super('unavailable', `${who} sent an answer that could not be read.`);
  }
}

/** A server's error code, when it is harmless to show. */
export function oauthErrorCode(answer: unknown): string | undefined {
  const { error } = asObject(answer);
  return typeof error === 'string' && /^[\w.:-]{1,40}$/.test(error) ? error : undefined;
}

/** One bounded exchange of a sign-in. `who` names the other side in failures. Gives nothing for an empty answer. */
export async function httpJson(url: string, request: ServerRequest, who: string): Promise<unknown> {
  const { ok, status, text } = await askServer(url, request, who);
  if (!ok) throw new HttpFailure(status, oauthErrorCode(tryParseJson(text)));
  return readAnswer(text, who);
}

export function readAnswer(text: string, who: string): unknown {
  const answer = tryParseJson(text);
  if (answer === undefined && text.trim()) throw new UnreadableAnswer(who);
  return answer;
}

/** Whatever the server answers, with its status. */
export async function askServer(
  url: string,
  request: ServerRequest,
  who: string,
): Promise<{ ok: boolean; status: number; text: string }> {
  const response = await send(url, request, who);
  const { ok, status } = response;
  return { ok, status, text: await readText(response, who, request.maxBytes) };
}

async function send(url: string, request: ServerRequest, who: string): Promise<Response> {
  const { type, body } = bodyOf(request);
  const { timeoutMs = 20_000, fetch: ask = fetch, method = body === undefined ? 'GET' : 'POST' } = request;
  const signal = AbortSignal.timeout(timeoutMs);
  const headers = { accept: 'application/json', ...(type && { 'content-type': type }), ...request.headers };
  const unreachable = (cause?: unknown) => new OstrelError('unavailable', `${who} could not be reached.`, { cause });
  for (let address = new URL(url), hops = 0; ; hops++) {
    const response = await ask(address.href, { method, headers, body, signal, redirect: 'manual' }).catch((error) => {
      throw signal.aborted ? new OstrelError('timeout', `${who} did not answer in time.`) : unreachable(error);
    });
    if (!isRedirect(response.status)) return response;
    await response.body?.cancel();
    // What is sent may be a secret, and is meant for this address alone.
    if (method !== 'GET') throw unreachable();
    const next = attempt(() => new URL(response.headers.get('location') ?? '', address));
    const allows = request.allows ?? (({ origin }: URL) => origin === address.origin);
    if (hops === maxRedirects || !next || !allows(next)) {
      throw new OstrelError('forbidden', `${who} sent the request to an address that is not allowed.`);
    }
    address = next;
  }
}

function bodyOf({ form, json }: ServerRequest): { type?: string; body?: string } {
  if (json !== undefined) return { type: 'application/json', body: JSON.stringify(json) };
  if (!form) return {};
  const fields = Object.entries(form).filter((field): field is [string, string] => field[1] !== undefined);
  return { type: 'application/x-www-form-urlencoded', body: new URLSearchParams(fields).toString() };
}

/** A body that breaks off counts as empty. */
export async function readText(response: Response, who: string, maxBytes = usualMaxBytes): Promise<string> {
  const bytes = await bodyWithin(response, maxBytes).catch(() => Buffer.alloc(0));
  if (!bytes) throw new OstrelError('unavailable', `${who} sent an answer that is too large.`);
  return bytes.toString();
}
