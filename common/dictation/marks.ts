import { clamp } from '../clamp.ts';
import { isPlainObject, type JsonObject } from '../json.ts';
import { firstChars, oneLine } from '../text/cut-text.ts';

/** UTF-16 positions in a line's clean text, the end exclusive. */
export interface MarkRange {
  start: number;
  end: number;
}

/** A place that speech recognition was unsure of: how sure its reading is, and what else it could be. */
export interface UncertainMark extends MarkRange {
  pct: number;
  alts: { t: string; pct: number }[];
}

/** `marks` in a message's meta. A list is absent when it would be empty. */
export interface DictationMarks {
  uncertain?: UncertainMark[];
  dictated?: MarkRange[];
}

const maxEntriesRead = 1000;
const maxMarks = 200;
const maxAlternatives = 6;
const maxAlternativeChars = 80;

/** Whatever of `marks` is well formed and fits the text; nothing when no mark is left. */
export function normalizeMarks(text: string, marks: unknown): DictationMarks | undefined {
  if (!isPlainObject(marks)) return undefined;
  const uncertain = validMarkRanges(entriesOf(marks.uncertain).flatMap(readUncertain), text);
  const dictated = validMarkRanges(entriesOf(marks.dictated).flatMap(readRange), text);
  if (uncertain.length === 0 && dictated.length === 0) return undefined;
  return { ...(uncertain.length > 0 && { uncertain }), ...(dictated.length > 0 && { dictated }) };
}

export function wholePercent(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isFinite(value) ? Math.round(clamp(value, 0, 100)) : undefined;
}

function validMarkRanges<Range extends MarkRange>(ranges: Range[], text: string): Range[] {
  const sorted = ranges
    .filter(({ start, end }) => start < end && isBoundary(text, start) && isBoundary(text, end))
    .sort((a, b) => a.start - b.start || a.end - b.end);
  const kept: Range[] = [];
  for (const range of sorted) if (range.start >= (kept.at(-1)?.end ?? 0)) kept.push(range);
  return kept.slice(0, maxMarks);
}

function isBoundary(text: string, at: number): boolean {
  const splitsPair = (text.codePointAt(at - 1) ?? 0) > 0xffff;
  return Number.isInteger(at) && at >= 0 && at <= text.length && !splitsPair;
}

function entriesOf(list: unknown): JsonObject[] {
  return Array.isArray(list) ? list.slice(0, maxEntriesRead).filter(isPlainObject) : [];
}

function readRange({ start, end }: JsonObject): MarkRange[] {
  return typeof start === 'number' && typeof end === 'number' ? [{ start, end }] : [];
}

function readUncertain(entry: JsonObject): UncertainMark[] {
  const pct = wholePercent(entry.pct);
  if (pct === undefined) return [];
  const alts = entriesOf(entry.alts).flatMap(readAlternative).slice(0, maxAlternatives);
  return readRange(entry).map((range) => ({ ...range, pct, alts }));
}

function readAlternative(entry: JsonObject): UncertainMark['alts'] {
  const t = typeof entry.t === 'string' ? firstChars(oneLine(entry.t), maxAlternativeChars).trim() : '';
  const pct = wholePercent(entry.pct);
  return t && pct !== undefined ? [{ t, pct }] : [];
}
