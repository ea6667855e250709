import { isPlainObject } from '../../json.ts';
import type { Cue } from '../block.ts';
import { scalarText } from './loose-values.ts';

/** `overlap`: the seconds that a line may start before the one before it ends. */
const cueLimits = { lines: 200, text: 400, seconds: 21_600, overlap: 0.3 } as const;

const plainSeconds = /^\d+(?:\.\d+)?$/;
const clockTime = /^(?:\d+:)?\d{1,2}:\d{2}(?:\.\d+)?$/;

/** Seconds, "m:ss" or "h:mm:ss", to the millisecond. */
export function cueSeconds(value: unknown): number | undefined {
  const seconds = typeof value === 'string' ? writtenSeconds(value.trim().replace(',', '.')) : value;
  return typeof seconds === 'number' && Number.isFinite(seconds) ? toMillisecond(seconds) : undefined;
}

/** The lines of a voice-over, or what is wrong with the first faulty one. */
export function parseCues(value: unknown): { cues: Cue[] } | { problem: string } {
  if (!Array.isArray(value)) return { problem: '"cues" must be a list of {text,start,end}' };
  if (value.length > cueLimits.lines) return { problem: `more than ${cueLimits.lines} "cues"` };
  const cues: Cue[] = [];
  for (const entry of value) {
    const cue = readCue(entry, cues.at(-1));
    if (typeof cue === 'string') return { problem: `cue ${cues.length + 1} ${cue}` };
    cues.push(cue);
  }
  return { cues };
}

function readCue(entry: unknown, previous: Cue | undefined): Cue | string {
  if (!isPlainObject(entry)) return 'must be {text,start,end}';
  const text = scalarText(entry.text);
  const start = cueSeconds(entry.start);
  const end = cueSeconds(entry.end);
  if (!text) return 'has no "text"';
  if (text.length > cueLimits.text) return `is longer than ${cueLimits.text} characters`;
  if (start === undefined || end === undefined) return 'needs "start" and "end" as seconds or m:ss';
  if (start < 0 || end > cueLimits.seconds) return `lies outside 0 to ${cueLimits.seconds} seconds`;
  if (start >= end) return 'must start before it ends';
  if (previous && toMillisecond(previous.end - start) > cueLimits.overlap) {
    return `starts more than ${cueLimits.overlap} s before the one before it ends`;
  }
  return { text, start, end };
}

function writtenSeconds(text: string): number | undefined {
  if (!plainSeconds.test(text) && !clockTime.test(text)) return undefined;
  return text.split(':').reduce((seconds, part) => seconds * 60 + Number(part), 0);
}

function toMillisecond(seconds: number): number {
  return Math.round(seconds * 1000) / 1000;
}
