import { percentDecoded } from '../percent-decoded.ts';
import { splitWords } from '../text/fold-text.ts';
import { tryParseUrl } from '../web-hosts.ts';
import { isSensitiveName, nameWords } from './sensitive-names.ts';

type NameTest = (name: string) => boolean;

const hidden = 'hidden';

/** An address, without the punctuation that follows it in a sentence or closes its emphasis. */
const webAddress = /(?:https?|wss?):\/\/[^\s"'`<>\\]*[^\s"'`<>\\.,;:!?)\]}*]/gi;
/** The label and the target of a Markdown link may each be an address. */
const linkJoint = '](';
const handlePattern = /^(?:‹secret.*›|%E2%80%B9secret.*%E2%80%BA|secret:\/\/[\w-]+)$/i;

// Path segments that announce a one-time sign-in token: after a strong one, a token of any length.
const strongLinkWords = splitWords(
  'magiclink magiclogin loginlink signinlink passwordless onetime onetimelink onetimelogin',
);
const linkWords = splitWords(`
  magic otp verify verifyemail confirm confirmemail activate activation invite accept resetpassword passwordreset
  recover login signin token auth sso`);

/** One address in its normal form, without credentials and sensitive query values. */
export function redactUrl(address: string): string {
  const url = tryParseUrl(address);
  if (!url) return address;
  url.username = '';
  url.password = '';
  for (const name of [...url.searchParams.keys()].filter(wideTest)) url.searchParams.set(name, hidden);
  if (queryNames(url.hash.slice(1)).some(wideTest)) url.hash = hidden;
  return url.href;
}

/** Hides credentials and one-time tokens in every web address of a text, and changes nothing else. */
export function redactUrls(text: string, { narrow = false } = {}): string {
  if (!text.includes('://')) return text;
  return text
    .split(linkJoint)
    .map((piece) => piece.replace(webAddress, (address) => rewriteAddress(address, narrow)))
    .join(linkJoint);
}

/** For code, where a public `key` or a `state` in an address has to keep working. */
export function redactUrlsNarrow(text: string): string {
  return redactUrls(text, { narrow: true });
}

function rewriteAddress(address: string, narrow: boolean): string {
  const [, scheme, host = '', path = '', query, fragment] =
    /^(\w+:\/\/)([^/?#]*)([^?#]*)(?:\?([^#]*))?(?:#(.*))?$/.exec(address) ?? [];
  if (!scheme) return address;
  const test = narrow && !isSignInLink(path, query, fragment) ? narrowTest : wideTest;
  return [
    scheme,
    hideCredentials(host),
    hideInPath(path),
    query === undefined ? '' : `?${hideInQuery(query, test)}`,
    fragment === undefined ? '' : `#${hideInFragment(fragment, path, test)}`,
  ].join('');
}

function isSignInLink(path: string, query = '', fragment = ''): boolean {
  const [route, fragmentQuery = fragment] = splitAtQuery(fragment);
  const names = [...queryNames(query), ...queryNames(fragmentQuery)].map((name) => name.toLowerCase());
  if (names.includes('code') && names.includes('state')) return true;
  return Number.isFinite(shortestToken(route.startsWith('/') ? path + route : path));
}

function hideCredentials(host: string): string {
  const at = host.lastIndexOf('@');
  return at > 0 && host.slice(0, at).includes(':') ? hidden + host.slice(at) : host;
}

function hideInPath(path: string): string {
  return path
    .split('/')
    .map((segment, index, segments) => {
      const announced = isToken(segment, shortestToken(segments[index - 1] ?? ''));
      return announced && !Number.isFinite(shortestToken(segment)) ? hidden : segment;
    })
    .join('/');
}

function hideInQuery(query: string, test: NameTest): string {
  return query
    .split(/(&amp;|&)/)
    .map((part) => {
      const [, name, value = ''] = /^([^=]+)=(.+)$/.exec(part) ?? [];
      return name && test(percentDecoded(name)) && !handlePattern.test(value) ? `${name}=${hidden}` : part;
    })
    .join('');
}

function hideInFragment(fragment: string, path: string, test: NameTest): string {
  const [route, query] = splitAtQuery(fragment);
  if (query !== undefined) return `${route.startsWith('/') ? hideInPath(route) : route}?${hideInQuery(query, test)}`;
  if (/[=&]/.test(fragment)) return hideInQuery(fragment, test);
  if (fragment.startsWith('/')) return hideInPath(fragment);
  return isToken(fragment, shortestToken(path)) ? hidden : fragment;
}

/** The least length of a token that the path's link words announce; infinite without a link word. */
function shortestToken(path: string): number {
  const words = path.split('/').map((segment) => splitWords(segment.toLowerCase()).join(''));
  if (words.some((word) => strongLinkWords.includes(word))) return 1;
  return words.some((word) => linkWords.includes(word)) ? 16 : Number.POSITIVE_INFINITY;
}

function isToken(text: string, shortest: number): boolean {
  return text.length >= shortest && /^[\w.~%-]+$/.test(text);
}

function wideTest(name: string): boolean {
  return isSensitiveName(name, 'address');
}

function narrowTest(name: string): boolean {
  return isSensitiveName(name, 'app') && nameWords(name).join('') !== 'apikey';
}

function splitAtQuery(text: string): [string, string?] {
  const at = text.indexOf('?');
  return at < 0 ? [text] : [text.slice(0, at), text.slice(at + 1)];
}

function queryNames(query: string): string[] {
  return query
    .split(/&amp;|[&?]/)
    .flatMap((part) => (part.includes('=') ? percentDecoded(part.replace(/=.*/, '')) : []));
}
