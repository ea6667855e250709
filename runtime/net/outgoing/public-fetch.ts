import { lookup } from 'node:dns';
import { lookup as resolve } from 'node:dns/promises';
import { BlockList, isIP, type LookupFunction } from 'node:net';
import { OstrelError } from '../../../common/errors.ts';
import { tryParseUrl, urlHost } from '../../../common/web-hosts.ts';
import { normalizeAddress } from '../incoming/addresses.ts';
import { isRedirect } from './redirects.ts';
import { type ModelRequestInit, streamFetch } from './stream-fetch.ts';

const maxRedirects = 10;

/** This PC, the networks it is in, and whatever else is no public server. */
const innerIpv4 = blockList('ipv4', [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.0.0.0', 24],
  ['192.0.2.0', 24],
  ['192.88.99.0', 24],
  ['192.168.0.0', 16],
  ['198.18.0.0', 15],
  ['198.51.100.0', 24],
  ['203.0.113.0', 24],
  ['224.0.0.0', 3],
]);
/** All but 2000::/3, and in it the ways into IPv4 networks. */
const innerIpv6 = blockList('ipv6', [
  ['::', 3],
  ['4000::', 2],
  ['8000::', 1],
  ['2001::', 32],
  ['2002::', 16],
]);

export function isPublicAddress(given: string): boolean {
  const address = normalizeAddress(given);
  if (isIP(address) === 4) return !innerIpv4.check(address, 'ipv4');
  return isIP(address) === 6 && !innerIpv6.check(address, 'ipv6');
}

/** Whether a host is of this PC or its network by its very name. Any other may lead there too, which only a lookup tells. */
export function isInnerHost(host: string): boolean {
  if (isIP(host)) return !isPublicAddress(host);
  return !host.includes('.') || /\.(localhost|local|lan|internal|home\.arpa)$/.test(host);
}

/** Whether a public name leads to this PC or its network now. */
export async function leadsInside(host: string): Promise<boolean> {
  if (isInnerHost(host)) return false;
  const found = await resolve(host, { all: true }).catch(() => []);
  return found.some(({ address }) => !isPublicAddress(address));
}

/** Whether a page with a public name came from this PC or its network. */
export function cameFromInside(url: string, server: { address: string; port: number }): boolean {
  const { port, protocol } = new URL(url);
  // One on another port is the network's proxy.
  if (server.port !== (Number(port) || (protocol === 'https:' ? 443 : 80))) return false;
  return !isInnerHost(urlHost(url)) && !isPublicAddress(server.address.replace(/^\[|\]$/g, ''));
}

/**
 * Reads an address for somebody who must not reach into the owner's own network by it. Every server on the way is
 * judged by the address that is connected to, since a name may lead anywhere.
 */
export async function publicFetch(address: string, init: ModelRequestInit = {}): Promise<Response> {
  let url = address;
  for (let redirects = 0; redirects <= maxRedirects; redirects++) {
    const response = await publicFetchOnce(url, init);
    const location = isRedirect(response.status) && response.headers.get('location');
    if (!location) return response;
    await response.body?.cancel();
    const next = tryParseUrl(location, url);
    if (!next || !/^https?:$/.test(next.protocol)) break;
    url = next.href;
  }
  throw new OstrelError('unavailable', 'The address leads nowhere.');
}

/** The same for one server: a redirect is its answer. */
export async function publicFetchOnce(url: string, init: ModelRequestInit): Promise<Response> {
  const host = new URL(url).hostname.replace(/^\[|\]$/g, '');
  if (isIP(host) && !isPublicAddress(host)) refuseInner();
  return streamFetch(url, { ...init, lookup: publicLookup });
}

const publicLookup: LookupFunction = (host, options, callback) => {
  lookup(host, { ...options, all: true }, (error, found) => {
    const open = (found ?? []).filter(({ address }) => isPublicAddress(address));
    const [first] = open;
    if (error || !first) return callback(error ?? innerRefusal(), '', 0);
    return options.all ? callback(null, open) : callback(null, first.address, first.family);
  });
};

function innerRefusal(): OstrelError {
  return new OstrelError('forbidden', 'Only public addresses can be read here.');
}

function refuseInner(): never {
  throw innerRefusal();
}

function blockList(family: 'ipv4' | 'ipv6', networks: [string, number][]): BlockList {
  const list = new BlockList();
  for (const [network, prefix] of networks) list.addSubnet(network, prefix, family);
  return list;
}
