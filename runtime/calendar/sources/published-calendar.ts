import { throwBadRequest } from '../../../common/errors.ts';
import { isPersonId } from '../../../common/ids.ts';
import type { CalendarSource } from '../../../common/records/calendar-source.ts';
import { publicFetch } from '../../net/outgoing/public-fetch.ts';
import type { ModelFetch } from '../../net/outgoing/stream-fetch.ts';
import type { Services } from '../../services.ts';
import type { CalendarProvider, ReadResult, ReadWindow } from '../calendar-provider.ts';
import { calendarLink, fetchIcsFeed } from '../ics/fetch-ics-feed.ts';
import { icsOccurrences } from '../ics/ics-occurrences.ts';
import { storedAccess } from '../texts.ts';
import type { CalendarMirror } from './calendar-mirror.ts';
import type { CalendarSourceRepo } from './calendar-source-repo.ts';
import { storeSource } from './calendar-source-repo.ts';
import { readWindow } from './source-reader.ts';

/** Calendars that are published under a link, to read only. */
export class PublishedCalendar implements CalendarProvider {
  constructor(private readonly services: Services) {}

  async read({ secretId, ownerId }: CalendarSource, window: ReadWindow, zone: string): Promise<ReadResult> {
    const link = await storedAccess(this.services, secretId, 'link');
    const text = await fetchIcsFeed(linkFetch(ownerId), link);
    const { occurrences, unclear } = await icsOccurrences(text, { ...window, zone });
    return { full: occurrences, unclear };
  }
}

/** A colleague's link must not reach into the owner's own network. */
function linkFetch(ownerId: string): ModelFetch {
  return isPersonId(ownerId) ? publicFetch : (url, { headers, signal }) => fetch(url, { headers, signal });
}

/** The owner's calendar that this link has connected already. */
export async function calendarOfLink(
  services: Services,
  sources: readonly CalendarSource[],
  url: string,
): Promise<CalendarSource | undefined> {
  const wanted = calendarLink(url)?.url;
  for (const source of sources.filter(({ kind }) => kind === 'ics')) {
    const link = await storedAccess(services, source.secretId, 'link').catch(() => undefined);
    if (link !== undefined && link === wanted) return source;
  }
  return undefined;
}

interface NewLink {
  url: string;
  label?: string;
  ownerId: string;
  zone: string;
}

/** Reads the calendar first, so that a link which leads nowhere is never stored. */
export async function addPublishedCalendar(
  services: Services,
  { sources, mirror }: { sources: CalendarSourceRepo; mirror: CalendarMirror },
  { url, label, ownerId, zone }: NewLink,
) {
  const { clock, log } = services;
  const link = calendarLink(url) ?? throwBadRequest('This is not a calendar link (https://… or webcal://…).');
  const text = await fetchIcsFeed(linkFetch(ownerId), link.url);
  const { name, occurrences, unclear } = await icsOccurrences(text, { ...readWindow(clock.now(), zone), zone });
  const title = label?.trim() || name || link.host;
  const source = await storeSource(
    services,
    sources,
    { label: `Calendar link: ${title}`, kind: 'token', value: link.url, source: link.host },
    { ownerId, kind: 'ics', label: title, writable: false, lastSyncAt: clock.now() },
    { unclear },
  );
  const { added } = mirror.replace(source, occurrences);
  log.info('calendar link added', { sourceId: source.id, events: added });
  return source;
}
