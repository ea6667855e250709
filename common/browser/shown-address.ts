import { longestSearched } from '../redaction/clean-address.ts';
import { redactUrl } from '../redaction/redact-urls.ts';
import { firstChars } from '../text/cut-text.ts';
import { tryParseUrl } from '../web-hosts.ts';

/** An address as agents read it: without what signs somebody in, and short where it leads to the same site. */
export function shownAddress(address: string, { base = '', longest = 300 } = {}): string {
  const url = tryParseUrl(address);
  if (!url) return firstChars(address, longest);
  const { origin } = url;
  if (/^(data|blob|javascript):$/.test(url.protocol)) return `${url.protocol}…`;
  const shown = address.length > longestSearched ? `${origin}/…` : redactUrl(address);
  const isSame = origin !== 'null' && origin === tryParseUrl(base)?.origin;
  return firstChars(isSame ? shown.slice(origin.length) : shown, longest);
}
