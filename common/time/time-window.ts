import { clockMinutes, localParts } from './local-time.ts';

/** Times of day as "HH:MM": `from` is inside, `to` is not. */
export interface TimeWindow {
  from: string;
  to: string;
}

/** The window may run over midnight. Equal or unreadable ends mean never. */
export function inTimeWindow(at: number, zone: string | undefined, window: TimeWindow): boolean {
  const from = clockMinutes(window.from);
  const to = clockMinutes(window.to);
  if (from === undefined || to === undefined) return false;
  const { minutes } = localParts(at, zone);
  return from <= to ? minutes >= from && minutes < to : minutes >= from || minutes < to;
}
