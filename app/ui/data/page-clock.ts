import { computed, signal } from '@preact/signals';
import { minuteMs } from '../../../common/time/durations.ts';
import { localDate } from '../../../common/time/local-time.ts';
import { dayWindow, pageTimeZone } from './calendar/calendar-window.ts';

const minuteClock = signal(Date.now());

function tick(): void {
  minuteClock.value = Date.now();
  setTimeout(tick, minuteMs - (Date.now() % minuteMs) + 25);
}
tick();

/** The time now; whoever asks is run again when the minute turns. */
export function pageNow(): number {
  return Math.max(minuteClock.value, Date.now());
}

export const today = computed(() => localDate(minuteClock.value, pageTimeZone.value));
export const todayRange = computed(() => dayWindow(today.value, pageTimeZone.value));
