import { lookup } from 'node:dns';
import { get as httpGet, type IncomingMessage, type OutgoingHttpHeaders } from 'node:http';
import { get as httpsGet } from 'node:https';
import type { LookupFunction } from 'node:net';
import { dropUndefined } from '../../../../common/columns.ts';
import { bytesWithin } from '../../../net/outgoing/bytes-within.ts';
import { isPublicAddress } from '../../../net/outgoing/public-fetch.ts';
import { isRedirect } from '../../../net/outgoing/redirects.ts';

export interface DownloadOptions {
  maxBytes: number;
  signal: AbortSignal;
  authorization?: string;
}

type Hop = { body: Buffer } | { location: string };

/** The socket connects to the very address that was checked, so a name cannot answer differently in between. */
const publicLookup: LookupFunction = (host, { all }, answer) =>
  lookup(host, { family: 4, all: true }, (error, found) => {
    const first = error ? undefined : found.find(({ address }) => isPublicAddress(address));
    if (!first) answer(error ?? new Error('Downloads require a public IPv4 address.'), '');
    else if (all) answer(null, [first]);
    else answer(null, first.address, 4);
  });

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
