import { attempt } from '../../common/attempt.ts';
import { isSensitiveName } from '../../common/redaction/sensitive-names.ts';
import { maxAddressLength, percentDecoded } from '../../common/web-address.ts';

const signInWord =
  /(^|[/_.-])((reset|verif|confirm|magic|invit|log-?in|sign-?in|sign-?up|activat|passw|oauth|callback|unsubscribe|one-?time)[a-z-]*|auth|sso|otp|mfa|2fa|tokens?|jwt)($|[/_.-])/i;
const tokenSegment = /\/(eyJ[\w-]{8,}\.[\w-]{8,}|(?=[\w-]*\d)[\w-]{64,})($|[/.])/;

/** A web address without what could sign somebody in; nothing for any other text. */
export function cleanAddress(address: string): string | undefined {
  const url = attempt(() => new URL(address));
  if (!url || !/^https?:$/.test(url.protocol)) return undefined;
  const path = percentDecoded(url.pathname);
  if (signInWord.test(path) || tokenSegment.test(path)) return `${url.origin}/`;
  const rest = url.search + url.hash;
  const names = [...new URLSearchParams(rest.replace(/[?#]/g, '&')).keys()];
  const clean = url.origin + url.pathname + (names.some((name) => isSensitiveName(name, 'address')) ? '' : rest);
  return clean.length > maxAddressLength ? undefined : clean;
}
