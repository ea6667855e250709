import { effect, untracked } from '@preact/signals';
import { localDate } from '../../../../common/time/local-time.ts';
import { listen, together } from '../../controls/listen.ts';
import { callLater } from '../../foundation/link/later-methods.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { tickAfter } from '../../foundation/live/attention-clock.ts';
import { type CalendarEvent, calendarWindow } from './calendar-state.ts';
import {
  calendarNow,
  calendarTimeZone,
  dayWindow,
  loadCalendarWindow,
  pageTimeZone,
  withEventChanges,
} from './calendar-window.ts';

const syncSpacingMs = 30_000;

/** Keeps the calendar window and its clock current; gives the function that stops it. */
export function wireCalendar(): () => void {
  const load = () => void (rpc.isOpen && pageTimeZone.value && untracked(() => loadCalendarWindow()));
  return together(effect(load), followEvents(), tickAtBoundaries(), syncOnFront());
}

/** A sync brings many events at once: they change the window together. */
function followEvents(): () => void {
  const changes = new Map<string, CalendarEvent | undefined>();
  const flush = () => {
    const window = calendarWindow.peek();
    if (window) calendarWindow.value = withEventChanges(window, changes);
    changes.clear();
  };
  const note = (id: string, event?: CalendarEvent) => {
    if (changes.size === 0) setTimeout(flush, 16);
    changes.set(id, event);
  };
  return together(
    rpc.on('calendar.upserted', (event) => note(event.id, event)),
    rpc.on('calendar.removed', ({ id }) => note(id)),
    () => changes.clear(),
  );
}

function tickAtBoundaries(): () => void {
  let cancel = () => {};
  const tick = () => {
    cancel();
    const [now, zone] = [Date.now(), calendarTimeZone.value];
    const edges = (calendarWindow.value?.list.events ?? []).flatMap(({ startAt, endAt }) => [startAt, endAt]);
    calendarNow.value = now;
    cancel = tickAfter(Math.min(dayWindow(localDate(now, zone), zone).to, ...edges.filter((at) => at > now)), tick);
  };
  return together(effect(tick), () => cancel());
}

function syncOnFront(): () => void {
  let nextAt = 0;
  const sync = async () => {
    const now = Date.now();
    if (document.hidden || !rpc.isOpen || now < nextAt) return;
    nextAt = Infinity;
    if (canCall('calendar.sync')) await callLater('calendar.sync', {}).catch(() => {});
    await loadCalendarWindow();
    nextAt = now + syncSpacingMs;
  };
  return together(listen(document, 'visibilitychange', sync), listen(window, 'focus', sync));
}
