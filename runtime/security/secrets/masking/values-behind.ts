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

/** What masking leaves in a text. An address in which something is hidden counts whole. */
const marks = /secret:\/\/[\w-]{1,128}|‹secret(?::[\w-]+)?›|(?:https?|wss?):\/\/[^\s"'`<>\\]*\bhidden\b[^\s"'`<>\\]*/gi;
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

  const lost = old.filter((line) => line.masked !== line.original && !placed.includes(line));
  const lostMarks = new Set(lost.flatMap(({ masked }) => marksIn(masked)));
  // The secret may have got another id since the agent read its mask, or none may be stored any more.
  const gone = old.filter((line) => !placed.includes(line) && !lines.includes(line.masked));
  const words: string[] = [];
  for (const [index, line] of lines.entries()) {
    if (placed[index]) continue;
    const isOver = !handlesWork && gone.some((old) => isNamedAlike(line, old));
    const over = marksIn(line).find((found) => isOver || lostMarks.has(found));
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
  const found = [...line.matchAll(marks)];
  const [first, last] = [found[0], found.at(-1)];
  return first && last && [first.index, last.index + last[0].length];
}

/** Whether the first mask of the line has the name before it that the old line gives its value. */
function isNamedAlike(line: string, old: Line): boolean {
  const name = line.slice(0, hiddenPart(line)?.[0] ?? 0).trimStart();
  return /[=:]\s*["']?$/.test(name) && old.masked.trimStart().startsWith(name);
}

/** The line's beginning up to its last mask, and the rest of the word in which that stands. */
function placeOf(line: string): string {
  const [, end] = hiddenPart(line) ?? [0, 0];
  const rest = /^\S*/.exec(line.slice(end))?.[0] ?? '';
  return line.slice(0, end).trimStart() + rest.replace(/[,;]+$/, '');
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

/** Each as it reads; of an address only that something in it is hidden. */
export function marksIn(text: string): string[] {
  return Array.from(text.matchAll(marks), ([found]) => (/^(?:http|ws)/i.test(found) ? 'hidden' : found));
}

function firstOther(text: string, written: string): number {
  const lines = text.split('\n');
  return written.split('\n').findIndex((line, index) => line !== lines[index]) + 1;
}
