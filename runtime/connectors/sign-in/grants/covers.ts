import { tryParseUrl } from '../../../../common/web-hosts.ts';
import { lanOrigin, parseSafeUrl } from '../../../net/outgoing/safe-url.ts';

/** Whether a token for the resource may be sent to the address. */
export function covers(resource: string, address: string): boolean {
  const url = tryParseUrl(address);
  if (!url) return false;
  url.hash = '';
  const home = lanOrigin(url);
  const [whole, part] = [resource, url.href].map((one) => parseSafeUrl(one, home ? { home } : 'this-pc'));
  return whole !== undefined && part !== undefined && isWithin(whole, part);
}

export function isWithin(whole: URL, part: URL): boolean {
  const folder = (url: URL) => `${url.pathname}/`;
  return whole.origin === part.origin && folder(part).startsWith(folder(whole).replace(/\/+$/, '/'));
}
