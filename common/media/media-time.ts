import { durationText, hourMs, secondMs } from '../time/durations.ts';

const maxMediaMs = 48 * hourMs;

export interface TimeSpan {
  startMs: number;
  endMs: number;
}

/** "1:02", "1:02:03" */
export function playTime(ms: number): string {
  return durationText(Math.floor(ms / secondMs) * secondMs);
}

/** "1:02.5", "1:02:03.5" */
export function mediaTimeText(ms: number): string {
  const tenths = Math.round(Math.max(0, ms) / 100);
  return `${playTime(tenths * 100)}.${tenths % 10}`;
}

export function timeRange(startMs: number, endMs: number): string {
  return `${mediaTimeText(startMs)}–${mediaTimeText(endMs)}`;
}

/** Reads "90", "1.5s", "1:30" and "1:02:03.5" as milliseconds. */
export function parseMediaTime(given: string): number | undefined {
  const text = given.trim().toLowerCase();
  const plain = /^(\d{1,6}(?:\.\d{1,3})?)s?$/.exec(text);
  if (plain) return mediaMs(Number(plain[1]));
  const [, hours, minutes, seconds] = /^(?:(\d{1,2}):)?(\d{1,3}):(\d{1,2}(?:\.\d{1,3})?)$/.exec(text) ?? [];
  if (!seconds || Number(seconds) >= 60 || (hours && Number(minutes) >= 60)) return undefined;
  return mediaMs(Number(hours ?? 0) * 3600 + Number(minutes) * 60 + Number(seconds));
}

export function parseTimeRange(text: string): TimeSpan | undefined {
  const [start = '', end = '', ...more] = text.split(/[–—…-]|\.{2,3}|to|bis/i);
  return more.length === 0 ? timeSpan(parseMediaTime(start), parseMediaTime(end)) : undefined;
}

/** Nothing for a time beyond the longest recording. */
export function mediaMs(seconds: number): number | undefined {
  const ms = Math.round(seconds * secondMs);
  return ms <= maxMediaMs ? ms : undefined;
}

export function timeSpan(startMs: number | undefined, endMs: number | undefined): TimeSpan | undefined {
  return startMs !== undefined && endMs !== undefined && endMs > startMs ? { startMs, endMs } : undefined;
}
