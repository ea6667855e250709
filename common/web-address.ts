import { attempt } from './attempt.ts';
import { throwBadRequest } from './errors.ts';
import { parsePath } from './paths/pc-path.ts';
import { isNearbyHost, tryParseUrl } from './web-hosts.ts';

export const maxAddressLength = 8192;

const searchPage = 'https://www.google.com/search';
/** Names that only a network's own router knows. */
const homeName = /^[^.:]+$|\.(lan|home|internal|home\.arpa|localhost)$/;
const typedHost = /^(localhost(:\d+)?|\[[\da-f:.]+\](:\d+)?|[^.:]+(\.[^.:]+)+(:\d+)?|[^.:]+:\d+)$/i;

/** What somebody typed, as the address of a website or of a web search. */
export function addressToUrl(typed: string): string {
  const text = typed.trim();
  if (!text) throwBadRequest('Enter a website address or search.');
  if (!isSearch(text)) return webUrl(text);
  // No search engine is to learn what somebody's files are called.
  if (parsePath(text, true) || /^~[\\/]/.test(text))
    throwBadRequest('This is the path of a file or folder, and no website.');
  return `${searchPage}?q=${encodeURIComponent(searchedText(text)).replaceAll('%20', '+')}`;
}

/** Whether the trimmed text is to be searched for, and is no address. */
export function isSearch(text: string): boolean {
  const [host = ''] = text.split(/[/?#]/);
  return !hasScheme(text) && (/\s/.test(text) || host.includes('@') || !typedHost.test(host));
}

/** "? town hall" looks for the words behind the mark. */
export function searchedText(text: string): string {
  return text.replace(/^\? */, '');
}

export function webUrl(typed: string): string {
  const text = typed.trim();
  if (!text || text.length > maxAddressLength) throwBadRequest('Enter a website address.');
  const url = withWebScheme(text);
  if (/^https?:\/\/[^/?#@\s\\]+([/?#][^\s\\]*)?$/i.test(url)) return url;
  throwBadRequest('Use an HTTP or HTTPS address without credentials.');
}

export function hostOf(address: string): string {
  return attempt(() => new URL(address).host.replace(/^www\./, '')) ?? '';
}

export function displayUrl(address: string): string {
  return address
    .replace(/^https:\/\//, '')
    .replace(/^(http:\/\/)?www\./, '$1')
    .replace(/^((?:http:\/\/)?[^/]+)\/$/, '$1');
}

/** What is typed without a scheme is a secure address, except that servers on this PC and at home rarely have a certificate. */
export function withWebScheme(text: string): string {
  if (hasScheme(text)) return text;
  const host = tryParseUrl(`http://${text}`)?.hostname ?? '';
  return `${isNearbyHost(host) || homeName.test(host) ? 'http' : 'https'}://${text}`;
}

/** A host with a port looks like a scheme, and is none. */
function hasScheme(text: string): boolean {
  return /^[a-z][a-z\d+.-]*:/i.test(text) && !/^[^/]+:\d+(\/|$)/.test(text);
}
