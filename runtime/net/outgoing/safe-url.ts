import { loopbackHosts } from '../../../common/models/providers.ts';
import { tryParseUrl } from '../../../common/web-hosts.ts';

/**
 * What an address that somebody else names may reach: public hosts alone, this PC too, or only the one origin on the
 * home network that the person typed in.
 */
export type UrlReach = 'public' | 'this-pc' | { home: string };

const maxUrlChars = 2048;
const privateAddress = /^(127|10|0|192\.168|169\.254|172\.(1[6-9]|2\d|3[01]))\.[\d.]+$/;
const privateAddress6 = /^\[(::1?\]|f[cd]|fe[89ab]|::ffff:)/;
const homeHost = /^((10|192\.168|172\.(1[6-9]|2\d|3[01]))\.[\d.]+|\[fd[\da-f]{2}:.*|.+\.local)$/;

/** The address when it is safe to send a token or a code to. Plain HTTP never leaves this PC or the home network. */
export function parseSafeUrl(address: unknown, reach: UrlReach): URL | undefined {
  if (typeof address !== 'string' || address.length > maxUrlChars) return undefined;
  const url = tryParseUrl(address);
  if (!url || url.username || url.password || url.hash) return undefined;
  if (typeof reach === 'object') return lanOrigin(url) === reach.home ? url : undefined;
  if (reach === 'public' && isPrivateHost(url)) return undefined;
  return url.protocol === 'https:' || isPlainLoopback(url) ? url : undefined;
}

/** The origin of a plain HTTP address on the home network. */
export function lanOrigin(url: URL): string | undefined {
  const isPlain = url.protocol === 'http:' && !url.username && !url.password;
  return isPlain && homeHost.test(url.hostname) ? url.origin : undefined;
}

export function isPlainLoopback({ protocol, hostname }: URL): boolean {
  return protocol === 'http:' && loopbackHosts.includes(hostname);
}

function isPrivateHost({ hostname }: URL): boolean {
  const host = hostname.replace(/\.$/, '');
  return privateAddress.test(host) || privateAddress6.test(host) || /(^|\.)localhost$/.test(host);
}
