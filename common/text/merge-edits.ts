import { commonLengths, maxLinePairs } from './common-lengths.ts';

/** What took the place of the lines from `from` up to `to`. */
export interface Edit {
  from: number;
  to: number;
  lines: string[];
}

/** The text with both changes. Where they were made in the same lines, theirs stand above mine. */
export function mergeEdits(before: string, mine: string, theirs: string): string {
  const base = before.split('\n');
  const [own, others] = [editsOf(base, mine.split('\n')), editsOf(base, theirs.split('\n'))];
  const merged: string[] = [];
  let at = 0;
  for (let next = nextOf(others, own); next; next = nextOf(others, own)) {
    const { from } = next;
    let { to } = next;
    const inPlace: [Edit[], Edit[]] = [[], []];
    const takes = (edit: Edit | undefined) => edit !== undefined && (edit === next || edit.from < to);
    while (takes(others[0]) || takes(own[0])) {
      const side = takes(others[0]) ? 0 : 1;
      const edit = (side === 0 ? others : own).shift() as Edit;
      inPlace[side].push(edit);
      to = Math.max(to, edit.to);
    }
    const [above, below] = inPlace.map((edits) => edits.length > 0 && withEdits(base, edits, from, to));
    const isSame = above && below && above.join('\n') === below.join('\n');
    merged.push(...base.slice(at, from), ...(above || []), ...((!isSame && below) || []));
    at = to;
  }
  return [...merged, ...base.slice(at)].join('\n');
}

/** The text with both changes; nothing when they were made in the same lines. */
export function mergeSeparate(before: string, mine: string, theirs: string): string | undefined {
  if (mine === theirs) return mine;
  const base = before.split('\n');
  const [own, others] = [editsOf(base, mine.split('\n')), editsOf(base, theirs.split('\n'))];
  const meet = (a: Edit, b: Edit) => a.from < b.to && b.from < a.to && a.lines.join('\n') !== b.lines.join('\n');
  return own.some((edit) => others.some((other) => meet(edit, other))) ? undefined : mergeEdits(before, mine, theirs);
}

/**
 * The text with what changed between two versions of another one. Where the text had lines of its own, nothing changes, nor does
 * an edit count whose new lines don't pass the test.
 */
export function withChangesOf(
  text: string,
  [before, after]: readonly [before: string, after: string],
  takes: (lines: readonly string[]) => boolean = () => true,
): string {
  const base = before.split('\n');
  const own = editsOf(base, text.split('\n'));
  const isFree = ({ from, to }: Edit) => own.every((edit) => to <= edit.from || edit.to <= from);
  const taken = editsOf(base, after.split('\n')).filter((edit) => isFree(edit) && takes(edit.lines));
  const edits = [...own, ...taken].sort((a, b) => a.from - b.from || a.to - b.to);
  return withEdits(base, edits, 0, base.length).join('\n');
}

/** The first in the text; of two in one place, the one that only adds lines there. */
function nextOf([a]: Edit[], [b]: Edit[]): Edit | undefined {
  if (!a || !b) return a ?? b;
  return b.from < a.from || (b.from === a.from && b.to < a.to) ? b : a;
}

function withEdits(base: string[], edits: Edit[], from: number, to: number): string[] {
  const lines: string[] = [];
  let at = from;
  for (const edit of edits) {
    lines.push(...base.slice(at, edit.from), ...edit.lines);
    at = edit.to;
  }
  return [...lines, ...base.slice(at, to)];
}

export function editsOf(base: string[], text: string[]): Edit[] {
  const shorter = Math.min(base.length, text.length);
  let [head, tail] = [0, 0];
  while (head < shorter && base[head] === text[head]) head++;
  while (head + tail < shorter && base.at(-1 - tail) === text.at(-1 - tail)) tail++;
  const [old, now] = [base.slice(head, base.length - tail), text.slice(head, text.length - tail)];
  if (old.length === 0 && now.length === 0) return [];
  if (old.length * now.length > maxLinePairs) return [{ from: head, to: base.length - tail, lines: now }];

  const common = commonLengths(old, now);
  const edits: Edit[] = [];
  for (let i = 0, j = 0; i < old.length || j < now.length; ) {
    const [from, start] = [i, j];
    while ((i < old.length || j < now.length) && (i === old.length || j === now.length || old[i] !== now[j]))
      if (i < old.length && (j === now.length || common(i + 1, j) >= common(i, j + 1))) i++;
      else j++;
    if (i > from || j > start) edits.push({ from: head + from, to: head + i, lines: now.slice(start, j) });
    for (; i < old.length && j < now.length && old[i] === now[j]; i++) j++;
  }
  return edits;
}
