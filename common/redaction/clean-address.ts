import { percentDecoded } from '../percent-decoded.ts';
import { maxAddressLength } from '../web-address.ts';
import { tryParseUrl } from '../web-hosts.ts';
import { isSensitiveName } from './sensitive-names.ts';

const signInWord =
  /(^|[/_.-])((reset|verif|confirm|magic|invit|log-?in|sign-?in|sign-?up|activat|passw|oauth|callback|unsubscribe|one-?time)[a-z-]*|auth|sso|otp|mfa|2fa|tokens?|jwt)($|[/_.-])/i;
const tokenSegment = /\/(eyJ[\w-]{8,}\.[\w-]{8,}|(?=[\w-]*\d)[\w-]{64,})($|[/.])/;

/** A page may make one of megabytes, in which the search for tokens would take seconds. */
export const longestSearched = 4 * maxAddressLength;

/** A web address without what could sign somebody in, so that it may be stored; nothing for any other text. */
export function cleanAddress(address: string): string | undefined {
  if (address.length > longestSearched) return undefined;
  const url = tryParseUrl(address);
  if (!url || !/^https?:$/.test(url.protocol)) return undefined;
  const path = percentDecoded(url.pathname);
  if (signInWord.test(path) || tokenSegment.test(path)) return `${url.origin}/`;
  const hasToken = pieces(url.search).some((piece) => piece.includes('=') && isSensitive(piece));
  const clean = url.origin + url.pathname + (hasToken || holdsToken(url.hash) ? '' : url.search + url.hash);
  return clean.length > maxAddressLength ? undefined : clean;
}

/** A heading may be named "code"; only what looks like parameters can hold a token. */
function holdsToken(fragment: string): boolean {
  return /[=&]/.test(fragment) && pieces(fragment).some(isSensitive);
}

function pieces(text: string): string[] {
  return text.slice(1).split(/[&;]/);
}

function isSensitive(piece: string): boolean {
  return isSensitiveName(percentDecoded(piece.replace(/=.*/s, '')), 'address');
}
