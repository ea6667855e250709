import type { RuntimeEvents } from '../../common/events.ts';
import type { CalendarEntry } from '../../common/records/calendar-entry.ts';
import { guarded } from '../../machine/log/log.ts';
import type { Services } from '../services.ts';

/** An entry that was added or changed, or the id of one that left. */
export type CalendarChange = CalendarEntry | { removed: string };

type ChangeListener = (change: CalendarChange) => void;

/** Tells pages, and whoever copies the company's own entries elsewhere. */
export class CalendarChanges {
  readonly #listeners = new Set<ChangeListener>();

  constructor(private readonly services: Services) {}

  listen(listener: ChangeListener): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  changed(entry: CalendarEntry): void {
    this.#announce('calendar.upserted', entry, entry);
  }

  removed(entry: RuntimeEvents['calendar.removed']): void {
    this.#announce('calendar.removed', entry, { removed: entry.id });
  }

  #announce<Name extends 'calendar.upserted' | 'calendar.removed'>(
    event: Name,
    data: RuntimeEvents[Name],
    change: CalendarChange,
  ): void {
    const { db, bus, log } = this.services;
    db.afterCommit(() => {
      bus.emit(event, data);
      for (const listener of [...this.#listeners]) {
        guarded(log, 'calendar mirror listener failed', () => listener(change));
      }
    });
  }
}
