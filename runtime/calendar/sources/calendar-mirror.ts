import { dropUndefined } from '../../../common/columns.ts';
import type { RuntimeEvents } from '../../../common/events.ts';
import { newId, systemId } from '../../../common/ids.ts';
import type { CalendarEntry } from '../../../common/records/calendar-entry.ts';
import type { CalendarSource } from '../../../common/records/calendar-source.ts';
import type { Services } from '../../services.ts';
import type { ProviderEntry } from '../calendar-provider.ts';
import { CalendarRepo } from '../store/calendar-repo.ts';
import type { CalendarSourceRepo } from './calendar-source-repo.ts';

interface MirrorCounts {
  added: number;
  changed: number;
  removed: number;
}

interface Write {
  source: CalendarSource;
  counts: MirrorCounts;
  /** To be told after the commit. */
  news: (() => void)[];
}

/** The entries of connected calendars as they stand in the company's calendar, to read only. */
export class CalendarMirror {
  readonly entries: CalendarRepo;

  constructor(
    private readonly services: Pick<Services, 'db' | 'bus' | 'clock'>,
    private readonly sources: CalendarSourceRepo,
  ) {
    this.entries = new CalendarRepo(services.db);
  }

  /** These are all the entries that the calendar has now. */
  replace(source: CalendarSource, entries: readonly ProviderEntry[]): MirrorCounts {
    return this.#write(source, (write) => {
      const left = new Map(entries.map((entry) => [entry.externalId, entry]));
      for (const stored of this.entries.bySource(source.id)) {
        const entry = left.get(stored.externalId ?? '');
        if (entry) this.#update(write, stored, entry);
        else this.#drop(write, stored);
        left.delete(stored.externalId ?? '');
      }
      for (const entry of left.values()) this.#add(write, entry);
    });
  }

  /** Removing a series removes its occurrences. */
  change(source: CalendarSource, upserts: readonly ProviderEntry[], removals: readonly string[]): MirrorCounts {
    return this.#write(source, (write) => {
      for (const id of removals) {
        for (const stored of this.entries.bySeries(source.id, id)) if (isOf(id, stored)) this.#drop(write, stored);
      }
      for (const entry of upserts) {
        const stored = this.entries.byExternal(source.id, entry.externalId);
        if (stored) this.#update(write, stored, entry);
        else this.#add(write, entry);
      }
    });
  }

  /** The calendar was shown or hidden, and all its entries with it. */
  announce({ id, visible }: CalendarSource): void {
    for (const entry of this.entries.bySource(id)) {
      if (visible) this.#tell('calendar.upserted', entry);
      else this.#tell('calendar.removed', { id: entry.id, ownerId: entry.ownerId });
    }
  }

  /** A calendar that was removed meanwhile gets no entries, and one that was hidden no announcements. */
  #write({ id }: CalendarSource, step: (write: Write) => void): MirrorCounts {
    const { db } = this.services;
    const counts = { added: 0, changed: 0, removed: 0 };
    db.tx(() => {
      const source = this.sources.get(id);
      if (!source) return;
      const write: Write = { source, counts, news: [] };
      step(write);
      if (source.visible) for (const tell of write.news) db.afterCommit(tell);
    });
    return counts;
  }

  #add({ source, counts, news }: Write, entry: ProviderEntry): void {
    const added = mirroredEntry(source, entry, this.services.clock.now());
    this.entries.insert(added);
    counts.added++;
    news.push(() => this.#tell('calendar.upserted', added));
  }

  #update({ counts, news }: Write, stored: CalendarEntry, entry: ProviderEntry): void {
    if (isSameEntry(stored, entry)) return;
    const changed = renewedEntry(stored, entry, this.services.clock.now());
    if (!this.entries.save(changed, stored.rev)) return;
    counts.changed++;
    news.push(() => this.#tell('calendar.upserted', changed));
  }

  #drop({ counts, news }: Write, { id, ownerId }: CalendarEntry): void {
    if (!this.entries.delete(id)) return;
    counts.removed++;
    news.push(() => this.#tell('calendar.removed', { id, ownerId }));
  }

  #tell<Name extends 'calendar.upserted' | 'calendar.removed'>(event: Name, data: RuntimeEvents[Name]): void {
    this.services.bus.emit(event, data);
  }
}

/** At Google, a series that was split has the old series' id with something else behind it. */
function isOf(seriesId: string, { externalId = '' }: CalendarEntry): boolean {
  return externalId === seriesId || /^_\d{8}(T\d{6}Z?)?$/.test(externalId.slice(seriesId.length));
}

function mirroredEntry({ id: sourceId, ownerId }: CalendarSource, entry: ProviderEntry, now: number) {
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
function renewedEntry(stored: CalendarEntry, entry: ProviderEntry, now: number): CalendarEntry {
  const { title, notes, allDay, tz, etag, meeting, ...kept } = stored;
  return { ...kept, ...entry, rev: stored.rev + 1, updatedAt: now };
}

function isSameEntry(stored: CalendarEntry, entry: ProviderEntry): boolean {
  return said(stored) === said(entry);
}

function said({ title, notes, startAt, endAt, allDay, tz, etag, meeting }: ProviderEntry | CalendarEntry): string {
  return JSON.stringify([title, notes, startAt, endAt, allDay, tz, etag, meeting]);
}
