import { throwBadRequest } from '../../../common/errors.ts';
import { withWebScheme } from '../../../common/web-address.ts';
import { tryParseUrl } from '../../../common/web-hosts.ts';

/** What an agent asked to open, as an address. */
export function checkPageUrl(given: string): string {
  const text = given.trim();
  if (!text) throwBadRequest('Give a URL.');
  if (text === 'about:blank') return text;
  const url = tryParseUrl(withWebScheme(text));
  if (!url) throwBadRequest(`"${text}" is not a valid URL.`);
  if (url.protocol !== 'http:' && url.protocol !== 'https:')
    throwBadRequest('Only http and https pages can be opened.');
  return url.href;
}
