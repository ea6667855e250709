import { attempt } from '../../common/attempt.ts';
import { OstrelError } from '../../common/errors.ts';
import { asObject, tryParseJson } from '../../common/json.ts';
import { bodyChunks } from '../models/http/read-body.ts';

const maxAnswerBytes = 512 * 1024;
const maxRedirects = 3;
const redirects = [301, 302, 303, 307, 308];

interface JsonRequest {
  headers?: Record<string, string>;
  /** Makes the request a POST. */
  form?: Record<string, string>;
  timeoutMs?: number;
}

export class OAuthHttpError extends Error {
  constructor(
    readonly status: number,
    readonly code?: string,
  ) {
    super(`HTTP ${status}${code ? `, ${code}` : ''}`);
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
  if (answer === undefined && text.trim())
    throw new OstrelError('unavailable', `${who} sent an answer that could not be read.`);
  return answer;
}

/** The request carries a token or a code, so it is never sent on to another origin. */
async function send(url: string, { headers, form, timeoutMs = 20_000 }: JsonRequest, who: string): Promise<Response> {
  const signal = AbortSignal.timeout(timeoutMs);
  const init: RequestInit = form
    ? { method: 'POST', body: new URLSearchParams(form), redirect: 'error' }
    : { redirect: 'manual' };
  for (let address = new URL(url), hops = 0; ; hops++) {
    const response = await fetch(address, {
      ...init,
      signal,
      headers: { accept: 'application/json', ...headers },
    }).catch(() => {
      throw signal.aborted
        ? new OstrelError('timeout', `${who} did not answer in time.`)
        : new OstrelError('unavailable', `${who} could not be reached.`);
    });
    if (!redirects.includes(response.status)) return response;
    await response.body?.cancel();
    const next = attempt(() => new URL(response.headers.get('location') ?? '', address));
    if (hops === maxRedirects || next?.origin !== address.origin) {
      throw new OstrelError('forbidden', `${who} sent the request to an address that is not allowed.`);
    }
    address = next;
  }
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
