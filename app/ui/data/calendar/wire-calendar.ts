import { effect, untracked } from '@preact/signals';
import type { CalendarEntry } from '../../../../common/records/calendar-entry.ts';
import { listen } from '../../controls/listen.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { changeAppointments, isAppointment, readShownMonths } from './appointments.ts';
import { pageTimeZone } from './calendar-window.ts';

const syncSpacingMs = 30_000;

/** Keeps the appointments current that views have asked for. */
export function wireCalendar(): void {
  effect(() => void (rpc.isOpen && pageTimeZone.value && untracked(readShownMonths)));
  followEvents();
  syncOnFront();
}

/** A sync brings many entries at once: they change the page together. */
function followEvents(): void {
  const changes = new Map<string, CalendarEntry | undefined>();
  const flush = () => {
    changeAppointments(new Map(changes));
    changes.clear();
  };
  const note = (id: string, entry?: CalendarEntry) => {
    if (changes.size === 0) setTimeout(flush, 16);
    changes.set(id, entry);
  };
  rpc.on('calendar.upserted', (entry) => isAppointment(entry) && note(entry.id, entry));
  rpc.on('calendar.removed', ({ id }) => note(id));
}

function syncOnFront(): void {
  let nextAt = 0;
  const sync = async () => {
    if (document.hidden || !rpc.isOpen || !canCall('calendar.sync') || Date.now() < nextAt) return;
    nextAt = Date.now() + syncSpacingMs;
    await rpc.call('calendar.sync').catch(() => {});
  };
  listen(document, 'visibilitychange', sync);
  listen(window, 'focus', sync);
}
