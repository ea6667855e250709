import { localSource } from '../../common/records/calendar-entry.ts';
import { joined, quoted } from '../../common/text/wording.ts';
import type { Services } from '../services.ts';
import { personZone } from '../storage/person-zone.ts';
import { entrySpan } from './tools/entry-view.ts';

/** An appointment as whoever is asked about it knows it: one title may stand on many days and in several calendars. */
export function calendarEntryName(
  services: Pick<Services, 'calendar' | 'calendarSources' | 'settings'>,
  id: string,
): string | undefined {
  const entry = services.calendar.repo.get(id);
  if (!entry || entry.kind === 'todo') return undefined;
  const { when } = entrySpan(entry, personZone(services));
  const calendar = entry.sourceId === localSource ? undefined : services.calendarSources.nameOf(entry.sourceId);
  const title = quoted((entry.title || 'Busy').replaceAll('"', "'"), 60);
  return `${title} (${joined(', ', [when, calendar && `in ${quoted(calendar, 60)}`])})`;
}
