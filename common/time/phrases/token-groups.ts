import { hourLeads } from './other-languages.ts';
import type { Placed, Token } from './tokens.ts';
import { partOfDayWords } from './words.ts';

/** A stretch of a text; `end` is exclusive. */
export interface Stretch {
  start: number;
  end: number;
}

/** The tokens of one phrase, with its offsets in the folded text. */
export interface TokenGroup extends Stretch {
  tokens: Token[];
  places: Stretch[];
  /** Its line names a time, too, of which no day can be made. */
  besideVague?: boolean;
}

const maxGap = 30;
const joiningWords = new Set([...'am on um at om den the t'.split(' '), ...partOfDayWords]);

export function groupTokens(tokens: Placed[], folded: string): TokenGroup[] {
  const groups: TokenGroup[] = [];
  for (const token of tokens) {
    const place = { start: token.start, end: token.end };
    const group = groups.at(-1);
    if (group && mayJoin(group.tokens, token) && isJoiningText(folded.slice(group.end, token.start), group, token)) {
      group.tokens.push(token);
      group.end = token.end;
      group.places = [{ start: group.start, end: token.end }];
    } else {
      groups.push({ ...place, tokens: [token], places: [place] });
    }
  }
  return byLine(groups, folded).flatMap((line) => {
    const read = line.filter(({ tokens }) => tokens[0]?.kind !== 'vague');
    const joined = joinApart(read, folded);
    // "Mo drei Pakete um 9"
    const isUnread = ({ tokens }: TokenGroup) => tokens.every((token) => token.kind === 'weekday' && token.short);
    const unread = line.length - read.length + joined.filter(isUnread).length;
    return joined.map((group) => ({ ...group, besideVague: unread > (isUnread(group) ? 1 : 0) }));
  });
}

export function isDated(token: Token): boolean {
  return token.kind === 'day' && token.dated === true;
}

/** A phrase has one clock time and one day, which a weekday may announce: "Montag, 5. Mai". */
function mayJoin(group: Token[], token: Token): boolean {
  if ([token, group[0]].some((one) => one?.kind === 'exact' || one?.kind === 'vague')) return false;
  if (token.kind === 'clock') return group.every(({ kind }) => kind !== 'clock');
  return group.every(({ kind }) => kind === 'clock' || (kind === 'weekday' && isDated(token)));
}

function isJoiningText(gap: string, { tokens }: TokenGroup, token: Token): boolean {
  const isAbroad = [...tokens, token].some(isForeign);
  const words = gap.split(isAbroad ? /[\s,.-]+/ : /[\s,]+/);
  return (
    gap.length <= maxGap &&
    !gap.includes('\n') &&
    words.every((word) => !word || (isAbroad ? hourLeads : joiningWords).has(word))
  );
}

export function isForeign(token: Token): boolean {
  return 'foreign' in token && token.foreign !== undefined;
}

function byLine(groups: TokenGroup[], folded: string): TokenGroup[][] {
  const lines: TokenGroup[][] = [];
  for (const group of groups) {
    const last = lines.at(-1)?.at(-1);
    if (last && !folded.slice(last.end, group.start).includes('\n')) lines.at(-1)?.push(group);
    else lines.push([group]);
  }
  return lines;
}

/** The one day and the one hour of a line belong together: "Tomorrow dentist at 3pm". */
function joinApart(line: TokenGroup[], folded: string): TokenGroup[] {
  const [first, second, third] = line;
  if (!first || !second || third || !second.tokens.every((token) => mayJoin(first.tokens, token))) return line;
  // "Fr 3 Pakete um 9"
  if ([...first.tokens, ...second.tokens].some((token) => token.kind === 'weekday' && token.short)) return line;
  const between = folded.slice(first.end, second.start);
  // "Off from 5 May, work from 9"
  const isNewMatter = /[,;.!?]/.test(between) && /\S\s+\S/.test(aroundOf(first, folded)[0]);
  if (isNewMatter || /\s(?:or|oder)\s/.test(between)) return line;
  const tokens = [...first.tokens, ...second.tokens];
  return [{ tokens, start: first.start, end: second.end, places: [...first.places, ...second.places] }];
}

const charsAround = 200;

/** What stands before and behind a place in its line, as far as it can matter. */
export function aroundOf({ start, end }: Stretch, folded: string): [before: string, after: string] {
  const [before = ''] = folded
    .slice(Math.max(0, start - charsAround), start)
    .split('\n')
    .slice(-1);
  const [after = ''] = folded.slice(end, end + charsAround).split('\n');
  return [before, after];
}
