import { OstrelError } from '../../../common/errors.ts';
import { isPersonId } from '../../../common/ids.ts';
import type { CalendarSource } from '../../../common/records/calendar-source.ts';
import { publicFetch } from '../../net/outgoing/public-fetch.ts';
import type { ModelFetch } from '../../net/outgoing/stream-fetch.ts';
import type { Services } from '../../services.ts';
import type { CalendarProvider, ReadResult, ReadWindow } from '../calendar-provider.ts';
import { fetchIcsFeed } from '../ics/fetch-ics-feed.ts';
import { icsOccurrences } from '../ics/ics-occurrences.ts';

/** Calendars that are published under a link, to read only. */
export class PublishedCalendar implements CalendarProvider {
  constructor(private readonly services: Services) {}

  async read({ secretId, ownerId }: CalendarSource, window: ReadWindow, zone: string): Promise<ReadResult> {
    const link = secretId && (await this.services.secrets.use(secretId, 'system').catch(() => undefined));
    if (!link) {
      const text = 'The calendar link is no longer stored. Remove the calendar and add it again.';
      throw new OstrelError('not_found', text);
    }
    const { occurrences } = await icsOccurrences(await fetchIcsFeed(linkFetch(ownerId), link), { ...window, zone });
    return { full: occurrences };
  }
}

/** A colleague's link must not reach into the owner's own network. */
export function linkFetch(ownerId: string): ModelFetch {
  return isPersonId(ownerId) ? publicFetch : (url, { headers, signal }) => fetch(url, { headers, signal });
}
