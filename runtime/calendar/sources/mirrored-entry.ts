import { dropUndefined } from '../../../common/columns.ts';
import { newId, systemId } from '../../../common/ids.ts';
import type { CalendarEntry } from '../../../common/records/calendar-entry.ts';
import type { CalendarSource } from '../../../common/records/calendar-source.ts';
import type { ProviderEntry } from '../calendar-provider.ts';

export function mirroredEntry({ id: sourceId, ownerId }: CalendarSource, entry: ProviderEntry, now: number) {
  return dropUndefined<CalendarEntry>({
    id: newId('cev'),
    ownerId,
    kind: 'event',
    ...entry,
    sourceId,
    setBy: 'sync',
    state: 'planned',
    readOnly: true,
    createdBy: systemId,
    rev: 0,
    createdAt: now,
    updatedAt: now,
  });
}

/** What the calendar no longer says of the entry is gone here too. */
export function renewedEntry(stored: CalendarEntry, entry: ProviderEntry, now: number): CalendarEntry {
  const { title, notes, allDay, tz, etag, meeting, ...kept } = stored;
  return { ...kept, ...entry, rev: stored.rev + 1, updatedAt: now };
}

export function isSameEntry(stored: CalendarEntry, entry: ProviderEntry): boolean {
  return said(stored) === said(entry);
}

function said({ title, notes, startAt, endAt, allDay, tz, etag, meeting }: ProviderEntry | CalendarEntry): string {
  return JSON.stringify([title, notes, startAt, endAt, allDay, tz, etag, meeting]);
}
