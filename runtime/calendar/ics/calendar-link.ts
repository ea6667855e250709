import { tryParseUrl } from '../../../common/web-hosts.ts';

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
