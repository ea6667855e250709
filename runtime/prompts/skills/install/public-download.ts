import { lookup } from 'node:dns';
import { get as httpGet, type IncomingMessage, type OutgoingHttpHeaders } from 'node:http';
import { get as httpsGet } from 'node:https';
import type { LookupFunction } from 'node:net';
import { dropUndefined } from '../../../../common/columns.ts';
import { errorText } from '../../../../common/errors.ts';
import { bytesWithin } from '../../../net/outgoing/bytes-within.ts';
import { isPublicAddress } from '../../../net/outgoing/public-fetch.ts';
import { isRedirect } from '../../../net/outgoing/redirects.ts';
import { nowhere } from '../../../outside/addresses.ts';
import type { Outside } from '../../../outside/outside.ts';
import { checkPublicUrl, gitHubHosts } from './public-url.ts';

const maxRequests = 4;

interface DownloadOptions {
  maxBytes: number;
  signal: AbortSignal;
  authorization?: string;
}

export type Downloader = (url: URL, options: DownloadOptions) => Promise<Buffer>;

/** A test reaches its stand-in for the web, or nothing. */
export function publicDownloader({ env, addresses }: Outside): Downloader {
  const standIn = env.OSTREL_TEST_DATA ? (addresses.skillSites ?? nowhere) : undefined;
  return (url, options) => publicDownload(url, options, standIn);
}

/** Reaches public HTTPS addresses only, and follows a redirect only within its site. */
async function publicDownload(first: URL, options: DownloadOptions, standIn?: string): Promise<Buffer> {
  let url = checkPublicUrl(first.href, true);
  for (let made = 0; made < maxRequests; made++) {
    const authorization = url.origin === first.origin ? options.authorization : undefined;
    const hop = await publicRequest(url, { ...options, authorization }, standIn);
    if ('body' in hop) return hop.body;
    url = redirectTarget(url, hop.location);
  }
  throw new Error('Too many download redirects.');
}

function redirectTarget(from: URL, location: string): URL {
  const { web, api, archive } = gitHubHosts;
  const to = new URL(location, from);
  checkPublicUrl(to.href, from.host === api && to.host === api);
  if (to.origin === from.origin || (from.host === web && to.host === archive)) return to;
  throw new Error('The download redirects to another site. Use the final URL directly.');
}

/** GitHub allows more requests to who is signed in. No other host sees the token. */
export function withGitHubToken(download: Downloader, token: string | undefined): Downloader {
  return async (url, options) => {
    if (!token || (url.host !== gitHubHosts.api && url.host !== gitHubHosts.raw)) return download(url, options);
    try {
      return await download(url, { ...options, authorization: `Bearer ${token}` });
    } catch (error) {
      if (/HTTP 40[13]/.test(errorText(error))) return download(url, options);
      throw error;
    }
  };
}

type Hop = { body: Buffer } | { location: string };

/** One GET of a checked URL. A stand-in is asked for `/<host>/<path>` in place of the site. */
export async function publicRequest(url: URL, options: DownloadOptions, standIn?: string): Promise<Hop> {
  const { maxBytes, signal, authorization } = options;
  const headers: OutgoingHttpHeaders = dropUndefined({
    'user-agent': 'Tamsel-skill-install',
    'accept-encoding': 'identity',
    authorization,
  });
  const request = { headers, signal, agent: false };
  const response = await new Promise<IncomingMessage>((resolve, reject) => {
    const sent = standIn
      ? httpGet(`${standIn}/${url.host}${url.pathname}${url.search}`, request, resolve)
      : httpsGet(url, { ...request, family: 4, lookup: publicLookup }, resolve);
    sent.on('error', reject);
  });
  try {
    const { statusCode = 0, headers: answered } = response;
    if (isRedirect(statusCode) && answered.location) return { location: answered.location };
    if (statusCode !== 200) throw new Error(`Download returned HTTP ${statusCode}.`);
    const body = await bytesWithin(response, answered['content-length'], maxBytes);
    if (!body) throw new Error('Download exceeds its size limit.');
    return { body };
  } finally {
    response.destroy();
  }
}

/** The socket connects to the very address that was checked, so a name cannot answer differently in between. */
const publicLookup: LookupFunction = (host, { all }, answer) =>
  lookup(host, { family: 4, all: true }, (error, found) => {
    const first = error ? undefined : found.find(({ address }) => isPublicAddress(address));
    if (!first) answer(error ?? new Error('Downloads require a public IPv4 address.'), '');
    else if (all) answer(null, [first]);
    else answer(null, first.address, 4);
  });
