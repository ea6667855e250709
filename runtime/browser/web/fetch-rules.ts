import { errorText, systemErrorCode, throwBadRequest } from '../../../common/errors.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import { tryParseUrl } from '../../../common/web-hosts.ts';

const maxHeaders = 20;
const botCheckWords =
  /just a moment|attention required|access denied|unusual traffic|security check|request could not be satisfied|sucuri/i;

/** An address without a scheme is taken as https. */
export function webAddress(given: string): URL {
  const text = given.trim();
  const url = tryParseUrl(/^[a-z][a-z0-9+.-]*:(?!\d+(?:[/?#]|$))/i.test(text) ? text : `https://${text}`);
  if (!url || !isWebUrl(url)) throwBadRequest('url must be an http or https address; files.read reads a file.');
  return url;
}

export function isWebUrl({ protocol }: URL): boolean {
  return protocol === 'http:' || protocol === 'https:';
}

export function checkHeaders(headers: Record<string, string>): void {
  const names = Object.keys(headers);
  if (names.length > maxHeaders) throwBadRequest(`At most ${maxHeaders} headers.`);
  const bad = names.find(
    (name) =>
      !/^[\w!#$%&'*+.^`|~-]{1,64}$/.test(name) || /^(host|content-length|connection|transfer-encoding)$/i.test(name),
  );
  if (bad !== undefined) throwBadRequest(`"${cutText(bad, 40)}" cannot be set as a header.`);
}

export function isBotCheck({ status, headers }: Response, text: string): boolean {
  if (status === 999) return true;
  return (
    [403, 429, 503].includes(status) && (headers.has('cf-mitigated') || botCheckWords.test(text.slice(0, 200_000)))
  );
}

export function fetchErrorText(error: unknown): string {
  const message = errorText(error);
  if (!(error instanceof Error) || !error.cause) return message;
  const [text, code] = [errorText(error.cause), systemErrorCode(error.cause)];
  const cause = code && !text.includes(code) ? `${text} (${code})`.trim() : text;
  return message === 'fetch failed' ? cause : `${message}: ${cause}`;
}

export function isConnectionReset(error: unknown): boolean {
  return error instanceof Error && ['ECONNRESET', 'UND_ERR_SOCKET'].includes(systemErrorCode(error.cause) ?? '');
}
