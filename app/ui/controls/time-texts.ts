// Times as the pages show them, on this device's clock. A view that shows one follows it: over midnight, "14:12" is "Thu".
import { dayMs, lengthText, minuteMs, secondMs } from '../../../common/time/durations.ts';
import { clockTime, dayLabel, dayMonth, fullDateTime } from '../../../common/time/format-time.ts';
import { pageNow } from '../foundation/minute-clock.ts';

export function timeOfDay(at: number): string {
  return clockTime(at, undefined);
}

export function fullTime(at: number): string {
  return fullDateTime(at, undefined);
}

/** For lists: "14:12" today, "Thu" within a week, else "3 Feb". */
export function shortTime(at: number, now = pageNow()): string {
  const days = daysBetween(at, now);
  if (days === 0) return timeOfDay(at);
  return days > 0 && days < 7 ? dayLabel(at, undefined, now).slice(0, 3) : dayMonth(at, undefined, now);
}

/** "Today", "Yesterday", "Mon 3 Feb" */
export function dayHeading(at: number, now = pageNow()): string {
  return ['Today', 'Yesterday'][daysBetween(at, now)] ?? dayLabel(at, undefined, now);
}

/** "today 16:20", "tomorrow 09:00", "Mon 3 Feb 09:00" */
export function comingTime(at: number, now = pageNow()): string {
  return `${['today', 'tomorrow'][daysBetween(now, at)] ?? dayLabel(at, undefined, now)} ${timeOfDay(at)}`;
}

/** For a time before `now`: "09:05", "yesterday 09:05", "Mon 3 Feb 09:05" */
export function pastTime(at: number, now = pageNow()): string {
  const day = ['', 'yesterday'][daysBetween(at, now)] ?? dayLabel(at, undefined, now);
  return `${day} ${timeOfDay(at)}`.trim();
}

/** After "Seen" or "Joined": "just now", "12 min ago", "3 h ago", "yesterday", "4 days ago", "3 Feb". */
export function relativeTime(at: number, now = pageNow()): string {
  const minutes = Math.floor((now - at) / minuteMs);
  const days = daysBetween(at, now);
  if (minutes < 60) return minutes < 1 ? 'just now' : `${minutes} min ago`;
  if (days === 0) return `${Math.floor(minutes / 60)} h ago`;
  if (days === 1) return 'yesterday';
  return days < 7 ? `${days} days ago` : dayMonth(at, undefined, now);
}

/** Of what goes on, and is looked at again each minute: "<1 min", "12 min", "1 h 1 min". */
export function elapsedLabel(start: number, now: number): string {
  return now - start < minuteMs ? '<1 min' : lengthText(now - start);
}

/** "8 s", "12 min", "1 h 5 min"; empty unless it has a start and an end. */
export function spanLength({ startedAt, endedAt }: { startedAt?: number; endedAt?: number }): string {
  const isWhole = startedAt !== undefined && endedAt !== undefined;
  return isWhole ? lengthText(Math.max(secondMs, endedAt - startedAt)) : '';
}

/** In calendar days. */
function daysBetween(from: number, to: number): number {
  const midnight = (at: number) => new Date(at).setHours(0, 0, 0, 0);
  return Math.round((midnight(to) - midnight(from)) / dayMs);
}

/** For a time to come: "14:12" today, "Thu 09:00" within six days, else "3 Feb". */
export function runTimeLabel(at: number, now = pageNow()): string {
  const days = daysBetween(now, at);
  if (days === 0) return timeOfDay(at);
  return days > 0 && days < 7
    ? `${dayLabel(at, undefined, now).slice(0, 3)} ${timeOfDay(at)}`
    : dayMonth(at, undefined, now);
}
