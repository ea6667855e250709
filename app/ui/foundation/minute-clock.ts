import { signal } from '@preact/signals';
import { minuteMs } from '../../../common/time/durations.ts';

export const minuteClock = signal(Date.now());

function tick(): void {
  minuteClock.value = Date.now();
  setTimeout(tick, minuteMs - (Date.now() % minuteMs) + 25);
}
tick();

/** The time now; whoever asks is run again when the minute turns. */
export function pageNow(): number {
  return Math.max(minuteClock.value, Date.now());
}
