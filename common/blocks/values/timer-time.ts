import { parseWhen } from '../../time/parse-when.ts';
import { parseDurationMs } from './duration.ts';

/**
 * The instant that a written time means: "tomorrow 9:00", or "1h30m" and "in 20 min" from now on. Whoever checks a block
 * and whoever rings for it read it here, so what is taken can be kept.
 */
export function writtenTime(written: unknown, now: number, zone: string): number | undefined {
  const at = parseWhen(written, now, zone);
  if (at !== undefined || typeof written !== 'string') return at;
  const length = written.trim().replace(/^(?:in\s+|\+)/i, '');
  // A number alone may be an hour of the clock.
  return /^[\d.,]*$/.test(length) ? undefined : afterLength(length, now);
}

/** When a timer rings. */
export function timerTime(
  { at, duration }: { at?: unknown; duration?: unknown },
  now: number,
  zone: string,
): number | undefined {
  return (at ?? '') === '' && typeof duration === 'string' ? afterLength(duration, now) : writtenTime(at, now, zone);
}

function afterLength(written: string, now: number): number | undefined {
  const length = parseDurationMs(written);
  return length === undefined ? undefined : now + length;
}
