import { clockMinutes, localParts } from './local-time.ts';

/** For who has set no quiet hours. */
export const usualNight = { from: '22:00', to: '07:00' };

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
