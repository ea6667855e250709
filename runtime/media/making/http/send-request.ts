import { isLoopbackUrl } from '../../../../common/models/server-base-url.ts';
import { tryParseUrl } from '../../../../common/web-hosts.ts';
import { discardBody } from '../../../models/http/read-body.ts';
import { isRedirect } from '../../../net/outgoing/redirects.ts';
import type { ModelFetch, ModelRequestInit } from '../../../net/outgoing/stream-fetch.ts';

const maxLinkLength = 4096;

/** A link from a provider that may be fetched: encrypted or on this PC, and without a login in it. */
export function isSafeLink(link: unknown): link is string {
  const url = typeof link === 'string' && link.length <= maxLinkLength ? tryParseUrl(link) : undefined;
  if (!url || url.username || url.password) return false;
  return url.protocol === 'https:' || (url.protocol === 'http:' && isLoopbackUrl(url.href));
}

/** Redirects are followed by hand, so that the headers, which hold the key, never reach another origin. */
export async function sendRequest(
  fetch: ModelFetch,
  url: string,
  init: ModelRequestInit,
  redirectsLeft: number,
): Promise<Response> {
  const response = await fetch(url, init);
  const location = isRedirect(response.status) ? response.headers.get('location') : null;
  if (location === null) return response;
  await discardBody(response);
  const next = new URL(location, url);
  if (redirectsLeft < 1 || !isSafeLink(next.href)) throw new Error('unexpected redirect');
  const headers = next.origin === new URL(url).origin ? init.headers : undefined;
  return sendRequest(fetch, next.href, { headers, signal: init.signal }, redirectsLeft - 1);
}
