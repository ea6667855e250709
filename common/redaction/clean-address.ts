import { percentDecoded } from '../percent-decoded.ts';
import { maxAddressLength } from '../web-address.ts';
import { tryParseUrl } from '../web-hosts.ts';
import { isSensitiveName } from './sensitive-names.ts';

/** Beside a segment with such a word, a path may hold what signs somebody in. */
const signInWord =
  /(?:^|[_.-])(?:(?:reset|verif|confirm|magic|invit|log-?in|sign-?in|sign-?up|activat|passw|oauth|callback|unsubscribe|one-?time)[a-z-]*|auth|sso|otp|mfa|2fa|tokens?|jwt)(?:$|[_.-])/i;
/** Ordinary words and small numbers, such as "how-to-reset-an-iPhone-15", are no code and no token. */
const plainWords =
  /^(?:(?:\d?\p{Lu}?\p{Ll}{1,24}(?:\p{Lu}\p{Ll}{2,24}){0,3}\d?|\p{Lu}{1,4}\d?|\d{1,3}|(?:19|20)\d\d)(?:[\s,+_.-]+|$))*$/u;
const leastBefore = 20;
const tokenSegment = /\/(eyJ[\w-]{8,}\.[\w-]{8,}|(?=[\w-]*\d)[\w-]{64,})($|[/.])/;

/** A page may make one of megabytes, in which the search for tokens would take seconds. */
export const longestSearched = 4 * maxAddressLength;

/** A web address without what could sign somebody in, so that it may be stored; nothing for any other text. */
export function cleanAddress(address: string): string | undefined {
  if (address.length > longestSearched) return undefined;
  const url = tryParseUrl(address);
  if (!url || !/^https?:$/.test(url.protocol)) return undefined;
  const path = percentDecoded(url.pathname);
  // Some pages have their own paths behind the "#".
  const route = /^#!?\//.test(url.hash) ? percentDecoded(url.hash).split(/[/?]/) : [];
  const segments = [...path.split('/'), ...route];
  const word = segments.findIndex((segment) => signInWord.test(segment));
  const hasToken =
    pieces(url.search).some((piece) => piece.includes('=') && isSensitive(piece)) || holdsToken(url.hash);
  // Without its token, a page that signs somebody in shows an error.
  const isSignIn = word >= 0 && (hasToken || holdsValue(segments, word));
  if (isSignIn || tokenSegment.test(path)) return `${url.origin}/`;
  const clean = url.origin + url.pathname + (hasToken ? '' : url.search + url.hash);
  return clean.length > maxAddressLength ? undefined : clean;
}

/** A short one before the word is the number of an order or somebody's name. */
function holdsValue(segments: string[], word: number): boolean {
  return segments.some((one, at) => (at >= word || one.length >= leastBefore) && !plainWords.test(one));
}

/** A heading may be named "code"; only what looks like parameters can hold a token. */
function holdsToken(fragment: string): boolean {
  return /[=&]/.test(fragment) && pieces(fragment).some(isSensitive);
}

function pieces(text: string): string[] {
  return text.slice(1).split(/[&;]/);
}

/** A "state" may be the one that a shop delivers to. */
function isSensitive(piece: string): boolean {
  const [name = '', value = ''] = piece.split(/=(.*)/s).map(percentDecoded);
  return isSensitiveName(name, 'app') || (isSensitiveName(name, 'address') && !plainWords.test(value));
}
