import { attempt } from '../../common/attempt.ts';
import { OstrelError } from '../../common/errors.ts';
import { asObject, tryParseJson } from '../../common/json.ts';
import { bodyChunks } from '../models/http/read-body.ts';
import type { ModelFetch } from '../models/http/stream-fetch.ts';

const maxAnswerBytes = 512 * 1024;
const maxRedirects = 3;
const redirects = [301, 302, 303, 307, 308];

interface JsonRequest {
  headers?: Record<string, string>;
  /** Makes the request a POST. Fields without a value are left out. */
  form?: Record<string, string | undefined>;
  /** Makes the request a POST. */
  json?: unknown;
  timeoutMs?: number;
  fetch?: ModelFetch;
  /** Where a GET may be sent on to. Unless given, its own origin alone: it may carry a token. */
  allows?(address: URL): boolean;
}

export class OAuthHttpError extends Error {
  constructor(
    readonly status: number,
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
export async function httpJson(url: string, request: JsonRequest, who: string): Promise<unknown> {
  const response = await send(url, request, who);
  const text = await readText(response, who);
  const answer = tryParseJson(text);
  if (!response.ok) throw new OAuthHttpError(response.status, oauthErrorCode(answer));
  if (answer === undefined && text.trim()) throw new UnreadableAnswer(who);
  return answer;
}

async function send(url: string, request: JsonRequest, who: string): Promise<Response> {
  const { timeoutMs = 20_000, fetch: ask = fetch } = request;
  const signal = AbortSignal.timeout(timeoutMs);
  const { type, body } = bodyOf(request);
  const headers = { accept: 'application/json', ...(type && { 'content-type': type }), ...request.headers };
  const unreachable = () => new OstrelError('unavailable', `${who} could not be reached.`);
  for (let address = new URL(url), hops = 0; ; hops++) {
    const init = { method: body === undefined ? 'GET' : 'POST', headers, body, signal, redirect: 'manual' } as const;
    const response = await ask(address.href, init).catch(() => {
      throw signal.aborted ? new OstrelError('timeout', `${who} did not answer in time.`) : unreachable();
    });
    if (!redirects.includes(response.status)) return response;
    await response.body?.cancel();
    // What was posted is a secret, and meant for this address alone.
    if (body !== undefined) throw unreachable();
    const next = attempt(() => new URL(response.headers.get('location') ?? '', address));
    const allows = request.allows ?? (({ origin }: URL) => origin === address.origin);
    if (hops === maxRedirects || !next || !allows(next)) {
      throw new OstrelError('forbidden', `${who} sent the request to an address that is not allowed.`);
    }
    address = next;
  }
}

function bodyOf({ form, json }: JsonRequest): { type?: string; body?: string } {
  if (json !== undefined) return { type: 'application/json', body: JSON.stringify(json) };
  if (!form) return {};
  const fields = Object.entries(form).filter((field): field is [string, string] => field[1] !== undefined);
  return { type: 'application/x-www-form-urlencoded', body: new URLSearchParams(fields).toString() };
}

/** A body that breaks off counts as empty. */
async function readText(response: Response, who: string): Promise<string> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  try {
    for await (const chunk of bodyChunks(response, Number.POSITIVE_INFINITY)) {
      if ((size += chunk.byteLength) > maxAnswerBytes) break;
      chunks.push(chunk);
    }
  } catch {
    return '';
  }
  if (size > maxAnswerBytes) throw new OstrelError('unavailable', `${who} sent an answer that is too large.`);
  return Buffer.concat(chunks).toString();
}
