export const secondMs = 1000;
export const minuteMs = 60 * secondMs;
export const hourMs = 60 * minuteMs;
export const dayMs = 24 * hourMs;
export const weekMs = 7 * dayMs;

/** How long so many days of the calendar last at most: on one of them the clocks may go back. */
export function longestDaysMs(days: number): number {
  return days * dayMs + hourMs;
}

/**
 * How long something takes: "8 s", "12 min", "1 h 5 min"; with `inDays` "1 d 2 h", too. Seconds only when there is nothing larger.
 */
export function lengthText(ms: number, { inDays = false } = {}): string {
  const seconds = Math.max(0, Math.floor(ms / secondMs));
  const hours = Math.floor(seconds / 3600);
  const parts = {
    d: inDays ? Math.floor(hours / 24) : 0,
    h: inDays ? hours % 24 : hours,
    min: Math.floor(seconds / 60) % 60,
  };
  const larger = Object.entries(parts).flatMap(([unit, count]) => (count > 0 ? `${count} ${unit}` : []));
  return larger.join(' ') || `${seconds} s`;
}

/** The same as a player or a call counts it: "3:07", "1:02:03". */
export function durationText(ms: number): string {
  const total = Math.max(0, Math.round(ms / secondMs));
  const [hours, minutes, seconds] = [Math.floor(total / 3600), Math.floor(total / 60) % 60, total % 60];
  return hours > 0 ? `${hours}:${twoDigits(minutes)}:${twoDigits(seconds)}` : `${minutes}:${twoDigits(seconds)}`;
}

export function twoDigits(value: number): string {
  return String(value).padStart(2, '0');
}

/** "09:05" */
export function hoursAndMinutes(minutes: number): string {
  return `${twoDigits(Math.floor(minutes / 60))}:${twoDigits(minutes % 60)}`;
}
