import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { tryParseUrl } from '../../../common/web-hosts.ts';
import type { ModelFetch } from '../../net/outgoing/stream-fetch.ts';
import { icsLimits } from './ics-limits.ts';
import { readBoundedBody } from './read-bounded-body.ts';

/** The text of a published calendar. `fetch` follows redirects. */
export async function fetchIcsFeed(fetch: ModelFetch, address: string): Promise<string> {
  const link = calendarLink(address) ?? throwBadRequest('This is not a calendar link (https://… or webcal://…).');
  const signal = AbortSignal.timeout(icsLimits.timeoutMs);
  const headers = { accept: 'text/calendar, */*;q=0.5', 'user-agent': 'Tamsel' };
  const response = await fetch(link.url, { headers, signal }).catch((error) => {
    if (signal.aborted) throw new OstrelError('timeout', 'The calendar link did not answer in time.');
    throw error instanceof OstrelError
      ? error
      : new OstrelError('unavailable', 'The calendar link could not be reached.');
  });
  if (!response.ok) {
    await response.body?.cancel();
    throw statusError(response.status);
  }
  const text = await readBoundedBody(response, icsLimits.bytes, 'The calendar').catch((error) => {
    throw error instanceof OstrelError ? error : new OstrelError('unavailable', 'The calendar link could not be read.');
  });
  if (!isIcsText(text)) throwBadRequest('The link did not return a calendar.');
  // A feed that broke off would look as if the rest of its appointments were deleted.
  if (!/^END:VCALENDAR/im.test(text))
    throw new OstrelError('unavailable', 'The link returned only part of a calendar.');
  return text;
}

function isIcsText(text: string): boolean {
  return /^\s*BEGIN:VCALENDAR\b/i.test(text);
}

function statusError(status: number): OstrelError {
  const code = status === 404 || status === 410 ? 'not_found' : 'unavailable';
  const isRefused = status === 401 || status === 403;
  return new OstrelError(
    code,
    isRefused
      ? `The calendar link was refused (HTTP ${status}). It may have been reset.`
      : `The calendar link answered with HTTP ${status}.`,
  );
}

interface CalendarLink {
  url: string;
  host: string;
}

/** The web address of a published calendar; nothing for anything else, or for a link with a password in it. */
export function calendarLink(text: string): CalendarLink | undefined {
  const url = tryParseUrl(text.trim().replace(/^webcals?:/i, 'https:'));
  const isLink =
    (url?.protocol === 'https:' || url?.protocol === 'http:') && url.host && !url.username && !url.password;
  return isLink ? { url: url.href, host: url.hostname } : undefined;
}
