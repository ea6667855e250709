import { withoutEnd } from '../../../../common/text/without-end.ts';

type Mask = (text: string) => string;

interface Line {
  masked: string;
  /** Several lines where one mask hides them all, as that of a private key does. */
  original: string;
  /** What stands there from its first mask to its last; nothing where that cannot be told. */
  value?: string;
}

export interface PutBack {
  text: string;
  /** Masks that stand for no value there, and are written as the words that they are. */
  words: string[];
}

/** A line of the text that would write a mask over a value. */
export interface MaskOverValue {
  mask: string;
  lineNumber: number;
}

/** What masking leaves in a text: a mask, or an address in which something is hidden, which then counts whole. */
const marks = /secret:\/\/[\w-]{1,128}|‹secret(?::[\w-]+)?›/g;
const marksAndAddresses = new RegExp(`(?:https?|wss?)://[^\\s"'\`<>\\\\]*|${marks.source}`, 'g');
const hidden = /\bhidden\b/;
const mostLinesBehindOne = 200;

/**
 * The text that somebody wrote over `before`, of which they know only the masked form, with the values that their masks
 * stand for. A value comes back to its own place alone: behind the same beginning of its line and within the same word,
 * and not more often than it stood there. So no value gets into another line, address or file by way of its mask.
 */
export function putValuesBack(
  before: string,
  written: string,
  mask: Mask,
  { handlesWork = false } = {},
): PutBack | MaskOverValue {
  if (marksIn(written).length === 0) return { text: written, words: [] };
  const old = linesBehind(before, mask);
  const lines = written.split('\n').map((line) => line.replace(/\r$/, ''));
  const placed = place(old, lines);

  // Who knows the values, as one does who only adds to a text, leaves them open.
  const [kept, open] = [new Set(placed), new Set(lines)];
  const standsOpen = ({ original }: Line) =>
    open.has(original) || (original.includes('\n') && written.includes(original));
  const gone = old.filter((line) => !kept.has(line) && !standsOpen(line));
  const lostMarks = new Set(gone.flatMap(({ masked, original }) => (masked === original ? [] : marksIn(masked))));
  // The secret may have got another id since the agent read its mask, or none may be stored any more.
  const lostNames = new Set(handlesWork ? [] : gone.flatMap(({ masked }) => (open.has(masked) ? [] : namesIn(masked))));
  const words: string[] = [];
  for (const [index, line] of lines.entries()) {
    if (placed[index]) continue;
    const isNamed = lostNames.has(line.slice(0, hiddenPart(line)?.[0]).trimStart());
    const over = marksIn(line).find((found) => isNamed || lostMarks.has(found));
    if (over) return { mask: over, lineNumber: index + 1 };
    words.push(...marksIn(line));
  }

  const text = written
    .split('\n')
    .map((line, index) => withValue(line, placed[index]))
    .join('\n');
  // A value that the new text around it no longer hides would be read in the open next time.
  if (mask(text) !== mask(written)) return { mask: marksIn(written)[0] ?? '', lineNumber: firstOther(text, written) };
  return { text, words: [...new Set(words)] };
}

/** A text masked, but for the values that its reader has already, since they stand in `known`. */
export function maskAllBut(known: string, text: string, mask: Mask): string {
  if (mask(text) === text) return text;
  return linesBehind(text, mask)
    .map(({ masked, original, value }) => (value !== undefined && known.includes(value) ? original : masked))
    .join('\n');
}

/** For each written line the one whose values it keeps. */
function place(old: Line[], lines: string[]): (Line | undefined)[] {
  const head = sameAtStart(old, lines);
  const tail = sameAtStart(old.toReversed(), lines.toReversed());
  const free = new Set(old);
  const take = (line: Line | undefined) => (line?.value !== undefined && free.delete(line) ? line : undefined);
  const hasMark = lines.map((line) => marksIn(line).length > 0);

  // What stands in the unchanged beginning or end is known by that, also where other values read the same.
  const placed = lines.map((_, index) => {
    if (!hasMark[index]) return undefined;
    const fromStart = index < head ? old[index] : undefined;
    const fromEnd = index >= lines.length - tail ? old[index - lines.length + old.length] : undefined;
    const isDoubtful = fromStart && fromEnd && fromStart.original !== fromEnd.original;
    return isDoubtful ? undefined : take(fromStart ?? fromEnd);
  });
  const byPlace = new Map<string, Line[]>();
  for (const line of old) {
    if (line.value === undefined) continue;
    const key = placeOf(line.masked);
    byPlace.set(key, [...(byPlace.get(key) ?? []), line]);
  }
  return placed.map((found, index) => {
    if (found || !hasMark[index]) return found;
    const alike = byPlace.get(placeOf(lines[index] ?? '')) ?? [];
    const isOneValue = alike.every(({ value }) => value === alike[0]?.value);
    return isOneValue ? take(alike.find((line) => free.has(line))) : undefined;
  });
}

function sameAtStart(old: Line[], lines: string[]): number {
  const end = lines.findIndex((line, index) => line !== old[index]?.masked);
  return end < 0 ? lines.length : end;
}

/** Masks take whole lines away, but never add any. */
function linesBehind(before: string, mask: Mask): Line[] {
  const originals = before.split('\n');
  const masked = mask(before).split('\n');
  let more = originals.length - masked.length;
  let at = 0;
  return masked.map((line) => {
    let count = 1;
    const block = () => originals.slice(at, at + count).join('\n');
    if (more > 0 && line !== originals[at]) {
      const most = Math.min(more + 1, mostLinesBehindOne);
      while (count <= most && mask(block()) !== line) count++;
      if (count > most) count = 1;
    }
    const original = block();
    at += count;
    more -= count - 1;
    return lineOf(line.replace(/\r$/, ''), original.replace(/\r$/, ''));
  });
}

/** From the first mask of a line to the end of the last one. */
function hiddenPart(line: string): [start: number, end: number] | undefined {
  const found = findMarks(line);
  const [first, last] = [found[0], found.at(-1)];
  return first && last && [first.index, last.index + last[0].length];
}

/** Each beginning of the line after which a value may stand. */
function namesIn(line: string): string[] {
  const text = line.trimStart().slice(0, 300);
  return Array.from(text.matchAll(/[=:]\s*["']?/g), ({ 0: sign, index }) => text.slice(0, index + sign.length));
}

/** The line's beginning up to its last mask, and the rest of the word in which that stands. */
function placeOf(line: string): string {
  const [, end] = hiddenPart(line) ?? [0, 0];
  const rest = /^\S*/.exec(line.slice(end))?.[0] ?? '';
  return line.slice(0, end).trimStart() + withoutEnd(rest, /[,;]/);
}

function lineOf(masked: string, original: string): Line {
  const [start, end] = hiddenPart(masked) ?? [];
  if (start === undefined || end === undefined) return { masked, original };
  const isFramed = original.startsWith(masked.slice(0, start)) && original.endsWith(masked.slice(end));
  const value = isFramed ? original.slice(start, original.length - (masked.length - end)) : undefined;
  return { masked, original, value };
}

function withValue(line: string, old: Line | undefined): string {
  const [start, end] = hiddenPart(line) ?? [];
  if (start === undefined || end === undefined || old?.value === undefined) return line;
  return line.slice(0, start) + old.value + line.slice(end);
}

function findMarks(text: string): RegExpExecArray[] {
  return [...text.matchAll(marksAndAddresses)].filter(
    ([found]) => !/^(?:http|ws)/.test(found) || hidden.test(found) || found.search(marks) >= 0,
  );
}

/** Each as it reads, an address with all that is around its mask. */
export function masksIn(text: string): string[] {
  return findMarks(text).map(([found]) => found);
}

/** Without what is around them in an address. */
function marksIn(text: string): string[] {
  return masksIn(text).flatMap((found) => found.match(marks) ?? 'hidden');
}

function firstOther(text: string, written: string): number {
  const lines = text.split('\n');
  return written.split('\n').findIndex((line, index) => line !== lines[index]) + 1;
}
