import { throwBadRequest } from '../../../common/errors.ts';
import type { Services } from '../../services.ts';
import { calendarLink } from '../ics/calendar-link.ts';
import { fetchIcsFeed } from '../ics/fetch-ics-feed.ts';
import { icsOccurrences } from '../ics/ics-occurrences.ts';
import type { CalendarMirror } from './calendar-mirror.ts';
import type { CalendarSourceRepo } from './calendar-source-repo.ts';
import { linkFetch } from './published-calendar.ts';
import { readWindow } from './source-reader.ts';
import { storeSource } from './store-source.ts';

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
  const { name, occurrences } = await icsOccurrences(text, { ...readWindow(clock.now(), zone), zone });
  const title = label?.trim() || name || link.host;
  const source = await storeSource(
    services,
    sources,
    { label: `Calendar link: ${title}`, kind: 'token', value: link.url, source: link.host },
    { ownerId, kind: 'ics', label: title, writable: false, lastSyncAt: clock.now() },
  );
  const { added } = mirror.replace(source, occurrences);
  log.info('calendar link added', { sourceId: source.id, events: added });
  return source;
}
