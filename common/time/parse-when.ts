import { dayMs, hourMs, minuteMs, secondMs } from './durations.ts';
import { localDate, localInstant } from './local-time.ts';
import { onlyTime, readTimes, type TimePhrase } from './phrases/read-times.ts';
import { removeTimePhrase } from './phrases/remove-time-phrase.ts';

const isoDuration = /^P(?!T?$)(?:(\d+)D)?(?:T(?:(\d+)H)?(?:(\d+)M)?(?:(\d+)S)?)?$/i;
const relativeAmount = /^(?:in\s+)?\+?(\d+(?:\.\d+)?)\s*(m|min|minutes?|h|hours?|d|days?|w|weeks?)$/i;
const localDateTime = /^(\d{4}-\d{2}-\d{2})(?:[T ](\d{2}):(\d{2})(?::(\d{2})(?:\.(\d{1,3})\d*)?)?)?$/;
const zonedDateTime = /\d{4}.*(?:\dz|\bgmt|\butc|\d[+-]\d{2}:?\d{2})$/i;

/** No time takes more words, and searching a long text for one takes seconds. */
const maxTextLength = 200;

const unitLengths: Record<string, number> = { m: minuteMs, h: hourMs, d: dayMs, w: 7 * dayMs };

/**
 * The instant named by epoch milliseconds, "PT90M", "in 2h", a local or zoned date and time, or words such as
 * "tomorrow at 9". The first form that fits decides, also when it then gives nothing.
 */
export function parseWhen(value: unknown, now: number, zone: string): number | undefined {
  const at = typeof value === 'string' ? readText(value.trim(), now, zone) : value;
  return typeof at === 'number' && Number.isFinite(at) ? at : undefined;
}

/** The date of a text that names a day and no clock time, such as "2026-06-03" or "tomorrow". */
export function namedDay(text: string, now: number, zone: string): string | undefined {
  const day = text.trim();
  if (/^\d{4}-\d\d-\d\d$/.test(day)) return parseWhen(day, now, zone) === undefined ? undefined : day;
  const phrase = day.length > maxTextLength ? undefined : soleTimePhrase(day, now, zone);
  return phrase?.allDay && localDate(phrase.at, zone);
}

/** The milliseconds of an amount of minutes, hours, days or weeks; the unit's first letter tells which. */
export function amountMs(amount = '', unit = ''): number {
  return Number(amount) * (unitLengths[unit.charAt(0).toLowerCase()] ?? Number.NaN);
}

/**
 * The time phrase of a text that holds nothing else. An hour that was only guessed to be after noon is none: nobody sees
 * what becomes of it here, and it can be written so that it needs no guess.
 */
export function soleTimePhrase(text: string, now: number, zone: string): TimePhrase | undefined {
  // "8:30" is as on a clock of 24 hours there.
  const phrase = onlyTime(readTimes(text, now, zone, true));
  return phrase && phrase.half !== 'guessed' && !removeTimePhrase(text, ...phrase.places) ? phrase : undefined;
}

function readText(text: string, now: number, zone: string): number | undefined {
  if (text.length > maxTextLength) return undefined;
  const duration = isoDuration.exec(text);
  if (duration) return afterDuration(duration, now);
  const amount = relativeAmount.exec(text);
  if (amount) return now + amountMs(amount[1], amount[2]);
  const local = localDateTime.exec(text);
  if (local) return localTime(local, zone);
  return zonedDateTime.test(text) ? Date.parse(text) : soleTimePhrase(text, now, zone)?.at;
}

function afterDuration([, days = '0', hours = '0', minutes = '0', seconds = '0']: string[], now: number) {
  const length = amountMs(days, 'd') + amountMs(hours, 'h') + amountMs(minutes, 'm') + Number(seconds) * secondMs;
  return length > 0 ? now + length : undefined;
}

function localTime([, date = '', hour = '0', minute = '0', second = '0', fraction = '']: string[], zone: string) {
  const dateExists = new Date(`${date}T00:00Z`).getUTCDate() === Number(date.slice(-2));
  if (!dateExists || Number(hour) > 23 || Number(minute) > 59 || Number(second) > 59) return undefined;
  const withinMinute = Number(second) * secondMs + Number(fraction.padEnd(3, '0'));
  return localInstant(date, Number(hour) * 60 + Number(minute), zone) + withinMinute;
}
