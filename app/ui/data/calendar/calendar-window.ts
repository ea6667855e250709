import { computed } from '@preact/signals';
import { humanId, isPersonId } from '../../../../common/ids.ts';
import type { CalendarEntry } from '../../../../common/records/calendar-entry.ts';
import { addDays, localInstant } from '../../../../common/time/local-time.ts';
import { resolveZone } from '../../../../common/time/zone.ts';
import { settingsValue } from '../settings.ts';

export interface TimeRange {
  from: number;
  to: number;
}

type Placed = Pick<CalendarEntry, 'id' | 'ownerId' | 'startAt' | 'endAt'>;

/** What the person's calendar holds in a range. */
export interface CalendarWindow<Entry extends Placed = CalendarEntry> extends TimeRange {
  events: readonly Entry[];
}

/** The profile's zone when it is one, else this device's. */
export const pageTimeZone = computed(() => resolveZone(settingsValue.value?.profile.timezone));

export function dayWindow(date: string, zone: string, days = 1): TimeRange {
  return { from: localInstant(date, 0, zone), to: localInstant(addDays(date, days), 0, zone) };
}

export function isRoom(ownerId: string): boolean {
  return ownerId.startsWith('room:');
}

/** An id without an event was removed. Gives the same window when nothing in it changes. */
export function withEventChanges<Entry extends Placed>(
  window: CalendarWindow<Entry>,
  changes: ReadonlyMap<string, Entry | undefined>,
): CalendarWindow<Entry> {
  const isShown = ({ ownerId, startAt, endAt }: Entry) =>
    (ownerId === humanId || !(isPersonId(ownerId) || isRoom(ownerId))) && endAt > window.from && startAt < window.to;
  const kept = window.events.filter(({ id }) => !changes.has(id));
  const added = [...changes.values()].flatMap((event) => (event && isShown(event) ? event : []));
  if (added.length === 0 && kept.length === window.events.length) return window;
  return { ...window, events: [...kept, ...added].sort((a, b) => a.startAt - b.startAt || a.endAt - b.endAt) };
}
