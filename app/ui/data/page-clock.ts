import { computed } from '@preact/signals';
import { localDate } from '../../../common/time/local-time.ts';
import { minuteClock } from '../foundation/minute-clock.ts';
import { dayWindow, pageTimeZone } from './calendar/calendar-window.ts';

export const today = computed(() => localDate(minuteClock.value, pageTimeZone.value));
export const todayRange = computed(() => dayWindow(today.value, pageTimeZone.value));
