// Two PCs change one text while apart. Each of its lines says which edit brought it in, and the text which edits it has seen: so a line
// that only one of them has was either taken out by the other, and goes, or has yet to come there, and stays.
import { isPlainObject } from '../json.ts';
import { dayMs } from '../time/durations.ts';
import { fnvHash, fnvKey } from './fnv.ts';
import { editsOf } from './merge-edits.ts';

/** How a text keeps its marks, and sends them along. */
export interface LineMarks {
  /** By the PC, when it last edited the text. */
  seen: Readonly<Record<string, number>>;
  /** Lines in a row that came with one edit, each by its hash, and whether they took the place of others. */
  lines: readonly (readonly [pc: string, at: number, hashes: string, isOver?: true])[];
}

interface Edit {
  pc: string;
  at: number;
  isOver?: true;
}

export interface Line extends Edit {
  text: string;
}

export interface MarkedText {
  seen: LineMarks['seen'];
  lines: readonly Line[];
  /** Of joined texts. */
  clash?: Clash;
}

/** What each of two PCs has made of the same lines. */
export type Clash = readonly [older: string, later: string];

/** Whose edits nobody has dated, such as those from before texts had marks. They are told apart by a hash of the whole text. */
const nobody = '';
/** In `seen`: all edits until then. */
export const everybody = '*';
/** A clock may be ahead by as much. */
const aheadMs = dayMs;
const blank = fnvKey('');

/** The text with the marks that it was kept with. What somebody changed without a mark is an edit by nobody. */
export function markedText(text: string, marks: LineMarks = { seen: {}, lines: [] }): MarkedText {
  return editedBy({ pc: nobody, at: fnvHash(text) }, text, marks);
}

/** The marks of a text that was just written over one with those marks. */
export function marksAfterEdit(before: LineMarks | undefined, text: string, pc: string, now: number): LineMarks {
  const known = before ?? { seen: {}, lines: [] };
  const seen = Math.max(known.seen[pc] ?? 0, known.seen[everybody] ?? 0);
  return marksOf(editedBy({ pc, at: Math.max(seen + 1, Math.floor(now)) }, text, known));
}

function editedBy(edit: Edit, text: string, { seen, lines }: LineMarks): MarkedText {
  const known = lines.flatMap(([pc, at, hashes, isOver]) =>
    hashes.split(' ').map((hash) => ({ hash, mark: { pc, at, ...(isOver && { isOver }) } })),
  );
  const texts = text.split('\n');
  const edits = editsOf(
    known.map(({ hash }) => hash),
    texts.map(fnvKey),
  );
  const marks: Edit[] = [];
  let place = 0;
  for (const { from, to, lines: news } of edits) {
    const isOver = known.slice(from, to).some(({ hash }) => hash !== blank);
    marks.push(...known.slice(place, from).map(({ mark }) => mark));
    for (const _ of news) marks.push(isOver ? { ...edit, isOver } : edit);
    place = to;
  }
  marks.push(...known.slice(place).map(({ mark }) => mark));
  const marked = texts.map((line, at) => ({ text: line, ...(marks[at] ?? edit) }));
  return edits.length === 0 ? { seen, lines: marked } : withSeen({ ...seen, [edit.pc]: edit.at }, marked);
}

export function marksOf({ seen, lines }: MarkedText): LineMarks {
  const runs: [pc: string, at: number, hashes: string, isOver?: true][] = [];
  for (const { text, pc, at, isOver } of lines) {
    const last = runs.at(-1);
    if (last?.[0] === pc && last[1] === at && last[3] === isOver) last[2] += ` ${fnvKey(text)}`;
    else runs.push(isOver ? [pc, at, fnvKey(text), isOver] : [pc, at, fnvKey(text)]);
  }
  return { seen, lines: runs };
}

export function textOfLines({ lines }: Pick<MarkedText, 'lines'>): string {
  return lines.map(({ text }) => text).join('\n');
}

/**
 * Both texts in one, the same whoever joins them. Where both sides changed one line, both stand there, the older above. `one` says
 * what of that may stand only once.
 */
export function joinTexts(a: MarkedText, b: MarkedText, one = (lines: readonly Line[]) => lines): MarkedText {
  const [first, second] = orderOf(a) < orderOf(b) ? [a, b] : [b, a];
  let shift = 0;
  const gaps = editsOf(first.lines.map(keyOf), second.lines.map(keyOf)).map(({ from, to, lines }) => {
    const start = from + shift;
    shift += lines.length - (to - from);
    return { from, ours: first.lines.slice(from, to), theirs: second.lines.slice(start, start + lines.length) };
  });
  // Both may have a line, and at different places.
  const elsewhere = new Set(gaps.flatMap(({ theirs }) => theirs.map(sameLine)));
  const lines: Line[] = [];
  let clash: Clash | undefined;
  let [at, there] = [0, 0];
  const takeCommon = (until: number) => {
    for (; at < until; at++, there++) {
      const [a, b] = [first.lines[at], second.lines[there]] as [Line, Line];
      // One of them was ticked.
      if (a.text !== b.text && hasSeen(second.seen, a) !== hasSeen(first.seen, b))
        lines.push(hasSeen(second.seen, a) ? b : a);
      else lines.push(later(a, b));
    }
  };
  for (const { from, ours, theirs } of gaps) {
    takeCommon(from);
    const own = ours.map((line) => (hasSeen(second.seen, line) && !elsewhere.has(sameLine(line)) ? undefined : line));
    const others = theirs.map((line) => (hasSeen(first.seen, line) ? undefined : line));
    const both = bothIn(own, others);
    clash ??= both.clash;
    lines.push(...both.lines);
    at += ours.length;
    there += theirs.length;
  }
  takeCommon(first.lines.length);
  const seen: Record<string, number> = { ...first.seen };
  for (const [pc, time] of Object.entries(second.seen)) seen[pc] = Math.max(seen[pc] ?? 0, time);
  const joined = one(lines);
  if (first.seen[nobody] !== second.seen[nobody]) seen[nobody] = fnvHash(textOfLines({ lines: joined }));
  return { ...withSeen(seen, joined), ...(clash && { clash }) };
}

/** Nothing stands for a line that the other side took out or changed. Where as many are left, each line keeps its place. */
function bothIn(ours: (Line | undefined)[], theirs: (Line | undefined)[]): { lines: Line[]; clash?: Clash } {
  const isInPlace = (_: unknown, at: number) => !ours[at] || !theirs[at];
  const places = ours.length === theirs.length ? [...ours.keys()].filter(isInPlace) : [];
  const lines: (Line | undefined)[] = [];
  let clash: Clash | undefined;
  let from = 0;
  for (const place of [...places, ours.length + theirs.length]) {
    const blocks = [ours, theirs].map((side) => side.slice(from, place).flatMap((line) => line ?? []));
    const [[a], [b]] = blocks as [Line[], Line[]];
    if (a && b && later(a, b) === a) blocks.reverse();
    const [older = [], newer = []] = blocks.map((block) => block.filter(({ isOver }) => isOver));
    if (older.length > 0 && newer.length > 0) clash ??= [textOfLines({ lines: older }), textOfLines({ lines: newer })];
    lines.push(...blocks.flat(), ours[place], theirs[place]);
    from = place + 1;
  }
  return { lines: lines.flatMap((line) => line ?? []), clash };
}

/** Of edits by nobody, a text has seen its own alone. */
function withSeen(seen: Record<string, number>, lines: readonly Line[]): MarkedText {
  const at = seen[nobody] ?? 0;
  return {
    seen: Object.fromEntries(Object.entries(seen).sort(([a], [b]) => (a < b ? -1 : 1))),
    lines: lines.map((line) => (line.pc === nobody ? { ...line, at } : line)),
  };
}

function hasSeen(seen: LineMarks['seen'], { pc, at }: Edit): boolean {
  return pc === nobody ? seen[nobody] === at : at <= Math.max(seen[pc] ?? 0, seen[everybody] ?? 0);
}

/** Two sides may write the same line, but blank ones belong to what each put between them. */
function keyOf({ text, pc, at }: Line): string {
  return text.trim()
    ? text.replace(/^(\s*(?:[-*+]|\d+[.)])\s+)\[[xX]\]/, '$1[ ]')
    : `\n${pc} ${pc === nobody ? '' : at}`;
}

function sameLine({ text, pc, at }: Line): string {
  return `${pc} ${at} ${text}`;
}

function orderOf(marked: MarkedText): string {
  return JSON.stringify([textOfLines(marked), marksOf(marked)]);
}

function later(a: Line, b: Line): Line {
  if ((a.pc === nobody) !== (b.pc === nobody)) return a.pc === nobody ? b : a;
  return a.at > b.at || (a.at === b.at && a.pc > b.pc) ? a : b;
}

/**
 * Nothing for what are no marks. What another PC says by `now` can't be later than that: else nobody could ever take a line of its out,
 * or write one that it hasn't seen.
 */
export function readLineMarks(value: unknown, now = Infinity): LineMarks | undefined {
  const { seen, lines = [] } = isPlainObject(value) ? value : {};
  if (!isPlainObject(seen) || !Object.values(seen).every(isTime) || !Array.isArray(lines) || !lines.every(isRun))
    return undefined;
  const known = new Map(Object.entries(seen as LineMarks['seen']));
  const byThen = (pc: string, at: number) => (pc === nobody ? at : Math.min(at, now + aheadMs));
  const runs = lines.map(
    (run: LineMarks['lines'][number]) => run.with(1, byThen(run[0], run[1])) as unknown as typeof run,
  );
  for (const [pc, at] of runs) if (pc !== nobody) known.set(pc, Math.max(known.get(pc) ?? 0, at));
  return { seen: Object.fromEntries([...known].map(([pc, at]) => [pc, byThen(pc, at)])), lines: runs };
}

function isTime(at: unknown): at is number {
  return typeof at === 'number' && at >= 0;
}

function isRun(run: unknown): run is LineMarks['lines'][number] {
  return (
    Array.isArray(run) &&
    typeof run[0] === 'string' &&
    isTime(run[1]) &&
    typeof run[2] === 'string' &&
    (run[3] === undefined || run[3] === true)
  );
}
