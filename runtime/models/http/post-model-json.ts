import { wellFormedJson } from '../../../common/json.ts';
import { ModelCallError } from '../../../common/models/model-call-error.ts';
import { nextRound } from '../../../machine/next-round.ts';
import { engineErrors } from '../../engines/contract/engine-errors.ts';
import { isBadCertificate } from '../../net/outgoing/bad-certificate.ts';
import type { ModelFetch } from '../../net/outgoing/stream-fetch.ts';
import type { LocalServerKind } from './context-size-error.ts';
import { errorFromResponse } from './error-from-response.ts';

const longBody = 1_000_000;

interface ModelPost {
  url: string;
  headers: Record<string, string>;
  body: unknown;
  signal: AbortSignal;
  /** Makes a context overflow into advice for that server. */
  kind?: LocalServerKind;
  /** The server is the person's own, so what it says of a failure is shown. */
  isOwn?: boolean;
  now?(): number;
}

/** Gives the answer of a success, unread. A redirect is a failure, so that the key goes nowhere else. */
export async function postModelJson(fetch: ModelFetch, post: ModelPost): Promise<Response> {
  const { url, signal, kind, isOwn } = post;
  const headers = { 'Content-Type': 'application/json', ...post.headers };
  const body = wellFormedJson(post.body);
  // It takes as long to send as to write.
  if (body.length > longBody) await nextRound();
  const response = await fetch(url, { method: 'POST', headers, body, redirect: 'error', signal }).catch((cause) => {
    if (signal.aborted) throw new ModelCallError(engineErrors.cancelled());
    throw unreachableError(url, 'Could not reach the model. Check the connection before retrying.', cause);
  });
  if (!response.ok) throw new ModelCallError(await errorFromResponse(response, { kind, isOwn, now: post.now?.() }));
  return response;
}

/** A server that is only slow is not marked `unreachable`, nor is one that cannot prove who it is: waiting mends neither. */
export function unreachableError(url: string, text: string, cause: unknown): ModelCallError {
  if (isBadCertificate(cause)) {
    const { host } = new URL(url);
    const message = `The certificate of ${host} is not valid. Check the address, or give the server one that this PC trusts.`;
    return new ModelCallError(engineErrors.unavailable(message));
  }
  const gaveUp = cause instanceof Error && (cause.name === 'TimeoutError' || cause.name === 'AbortError');
  return new ModelCallError({ ...engineErrors.unavailable(text), ...(!gaveUp && { details: { unreachable: true } }) });
}
