import { computed, signal } from '@preact/signals';
import { humanId, isPersonId } from '../../../../common/ids.ts';
import { addDays, localDate, localInstant } from '../../../../common/time/local-time.ts';
import { isValidZone, resolveZone } from '../../../../common/time/zone.ts';
import { callLater } from '../../foundation/link/later-methods.ts';
import { canCall } from '../../foundation/link/session.ts';
import { settingsValue } from '../settings.ts';
import type { CalendarEvent, CalendarWindow, TimeRange } from './calendar-state.ts';
import { calendarWindow } from './calendar-state.ts';

/** The profile's zone when it is one, else this device's. */
export const pageTimeZone = computed(() => resolveZone(settingsValue.value?.profile.timezone));
export const calendarTimeZone = computed(() => calendarWindow.value?.list.tz ?? pageTimeZone.value);
/** Moves on whenever an event starts or ends, and at midnight. */
export const calendarNow = signal(Date.now());

let lastAsked: TimeRange | undefined;
let requests = 0;

/** Without a range, the one asked for last, else the next seven days. A failure changes nothing. */
export async function loadCalendarWindow(range = lastAsked): Promise<void> {
  lastAsked = range;
  const zone = calendarTimeZone.peek();
  const { from, to } = range ?? dayWindow(localDate(Date.now(), zone), zone, 7);
  const request = ++requests;
  const answer = canCall('calendar.list')
    ? await callLater('calendar.list', { from, to }).catch(() => undefined)
    : null;
  if (answer === undefined || request !== requests) return;
  const { events, tasks = [], agentRuns = [], staleSources = [], tz } = answer ?? {};
  const rest = { tasks, agentRuns, staleSources, tz: isValidZone(tz) ? tz : pageTimeZone.peek() };
  calendarWindow.value = Array.isArray(events) ? { from, to, list: { events, ...rest } } : null;
}

/** Leaves the window alone. */
export async function calendarEventsIn(range: TimeRange): Promise<CalendarEvent[]> {
  if (!canCall('calendar.list')) return [];
  return (await callLater('calendar.list', range).catch(() => null))?.events ?? [];
}

export function dayWindow(date: string, zone: string, days = 1): TimeRange {
  return { from: localInstant(date, 0, zone), to: localInstant(addDays(date, days), 0, zone) };
}

export function upsertWindowEvent(window: CalendarWindow, event: CalendarEvent): CalendarWindow {
  return withEventChanges(window, new Map([[event.id, event]]));
}

/** An id without an event was removed. Gives the same window when nothing in it changes. */
export function withEventChanges(window: CalendarWindow, changes: ReadonlyMap<string, CalendarEvent | undefined>) {
  const isShown = ({ ownerId, startAt, endAt }: CalendarEvent) =>
    (ownerId === humanId || !isPersonId(ownerId)) && endAt > window.from && startAt < window.to;
  const kept = window.list.events.filter(({ id }) => !changes.has(id));
  const added = [...changes.values()].flatMap((event) => (event && isShown(event) ? event : []));
  if (added.length === 0 && kept.length === window.list.events.length) return window;
  const events = [...kept, ...added].sort((a, b) => a.startAt - b.startAt || a.endAt - b.endAt);
  return { ...window, list: { ...window.list, events } };
}
