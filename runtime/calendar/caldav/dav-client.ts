import { OstrelError, throwUnavailable } from '../../../common/errors.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { baseDomain, tryParseUrl } from '../../../common/web-hosts.ts';
import { isBadCertificate } from '../../net/outgoing/bad-certificate.ts';
import { HttpFailure } from '../../net/outgoing/http-json.ts';
import { isMoved } from '../../net/outgoing/redirects.ts';
import { isPlainLoopback } from '../../net/outgoing/safe-url.ts';
import type { ModelFetch } from '../../net/outgoing/stream-fetch.ts';
import { readBoundedBody } from '../ics/read-bounded-body.ts';

const davLimits = { bytes: 10_000_000, timeoutMs: 30 * secondMs, redirects: 5 } as const;

export interface DavRequest {
  depth?: '0' | '1';
  /** XML, unless the headers say otherwise. */
  body?: string;
  headers?: Record<string, string>;
}

export interface DavAnswer {
  status: number;
  text: string;
  etag?: string;
  /** The parts of the standard that the server says it speaks. */
  speaks?: string;
  /** The address that answered, after redirects. */
  url: string;
}

interface DavLogin {
  user: string;
  password: string;
  /** The password goes to this server's site alone. */
  server: string;
}

/** Speaks to one calendar server. Follows no redirect (`fetch` must not either) that leads to another site. */
export class CalDavClient {
  readonly #authorization: string;
  readonly #host: string;

  constructor(
    private readonly fetch: ModelFetch,
    { user, password, server }: DavLogin,
  ) {
    this.#authorization = `Basic ${Buffer.from(`${user}:${password}`).toString('base64')}`;
    this.#host = new URL(server).hostname;
  }

  async send(method: string, address: string, { depth, body, headers }: DavRequest = {}): Promise<DavAnswer> {
    const signal = AbortSignal.timeout(davLimits.timeoutMs);
    const sent = {
      // Some servers refuse a client without a name.
      'user-agent': 'Tamsel',
      authorization: this.#authorization,
      ...(depth && { depth }),
      ...(body !== undefined && { 'content-type': 'application/xml; charset=utf-8' }),
      ...headers,
    };
    let url = address;
    for (let redirects = 0; ; redirects++) {
      this.#checkSite(url);
      const response = await this.fetch(url, { method, body, headers: sent, signal }).catch((cause) => {
        if (signal.aborted) throw new OstrelError('timeout', 'The calendar server did not answer in time.');
        const message = isBadCertificate(cause)
          ? `The certificate of ${new URL(url).host} is not valid.`
          : 'The calendar server could not be reached.';
        throw new OstrelError('unavailable', message, { cause });
      });
      const location = isMoved(response.status) && response.headers.get('location');
      if (!location) return { ...(await answerOf(response, method)), url };
      await response.body?.cancel();
      if (redirects === davLimits.redirects) throwUnavailable('The calendar server redirected too often.');
      url =
        tryParseUrl(location, url)?.href ??
        throwUnavailable('The calendar server sent a redirect Tamsel cannot follow.');
    }
  }

  #checkSite(address: string): void {
    const url = tryParseUrl(address);
    if (!url || !isSafeEndpoint(url) || !isSameSite(url.hostname, this.#host)) {
      throwUnavailable('The calendar server sent Tamsel to another site.');
    }
  }
}

async function answerOf(response: Response, method: string): Promise<Omit<DavAnswer, 'url'>> {
  const { status, headers } = response;
  const etag = headers.get('etag') ?? undefined;
  const speaks = headers.get('dav') ?? undefined;
  if (method === 'DELETE' || status === 204) {
    await response.body?.cancel();
    return { status, etag, speaks, text: '' };
  }
  const text = await readBoundedBody(response, davLimits.bytes, "The calendar server's answer").catch((error) => {
    throw error instanceof OstrelError ? error : unreadableAnswer(error);
  });
  return { status, etag, speaks, text };
}

export function unreadableAnswer(cause?: unknown): OstrelError {
  return new OstrelError('unavailable', "The calendar server's answer could not be read.", { cause });
}

/** A password may go there: over TLS, or to this PC. */
export function isSafeEndpoint(url: URL): boolean {
  return !url.username && !url.password && (url.protocol === 'https:' || isPlainLoopback(url));
}

/** An address in an answer, made whole. */
export function davUrl(href: string | undefined, base: string): URL | undefined {
  const url = href === undefined ? undefined : tryParseUrl(href, base);
  return url && isSafeEndpoint(url) ? url : undefined;
}

/** Large services spread over several hosts of one domain. */
export function isSameSite(host: string, known: string): boolean {
  const isNamed = host.includes('.') && known.includes('.') && !/^[\d.]+$/.test(host);
  return host === known || (isNamed && baseDomain(host) === baseDomain(known));
}

export function davError(status: number, what: string): OstrelError {
  if (status === 401 || status === 403) {
    return new OstrelError('forbidden', 'The calendar server refused the user name or app password.');
  }
  if (status === 404 || status === 410) {
    return new OstrelError('not_found', `${what} was not found on the calendar server.`);
  }
  if (status === 412) {
    return new OstrelError('conflict', 'The entry changed meanwhile; read the calendar again.');
  }
  const cause = new HttpFailure(status);
  return new OstrelError('unavailable', `The calendar server answered with HTTP ${status}.`, { cause });
}
