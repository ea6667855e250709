import { hourLeads } from './other-languages.ts';
import type { Placed, Token } from './tokens.ts';
import { partOfDayWords } from './words.ts';

/** A stretch of a text; `end` is exclusive. */
export interface Place {
  start: number;
  end: number;
}

/** The tokens of one phrase, with its offsets in the folded text. */
export interface TokenGroup extends Place {
  tokens: Token[];
  places: Place[];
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
  return byLine(groups, folded).flatMap(joinApart(folded));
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

const freeBefore = /(?:^|[\n,;:.!?(–—-]\s*|(?<![\p{L}\p{N}])(?:am|on|by|bis|until|fur|for)\s+)$/u;
const freeAfter = /^\s*(?:$|[\n,;:.!?)–—-]|(?:with|mit|bei|in|im|at|to|and|und|for|from|zu[mr]?|wegen|about)\s)/;
const ledOrMarked = /^(?:um|at|gegen|ab)\s|uhr|o['’]?clock|[ap]\.?m\b/;

/** The one day and the one hour of a line belong together, unless either is part of the matter: "Send the Friday report at 3pm". */
function joinApart(folded: string) {
  const stands = ({ start, end }: Place) =>
    freeBefore.test(lineBefore(folded, start)) || freeAfter.test(folded.slice(end, end + maxGap));
  return (line: TokenGroup[]): TokenGroup[] => {
    const groups = line.filter(({ tokens }) => tokens[0]?.kind !== 'vague');
    // "Next month at 9": an hour alone would be read as today's.
    if (groups.length < line.length) return groups.filter((group) => !isClock(group));
    const [first, second, third] = groups;
    if (!first || !second || third) return groups;
    const [day, clock] = isClock(first) ? [second, first] : [first, second];
    if (!isClock(clock) || !isLooseDay(day) || !(isNear(day) || stands(day))) return groups;
    // "Off from 5 May, work from 9"
    const isNewMatter =
      /[,;.!?]/.test(folded.slice(first.end, second.start)) && /\S/.test(lineBefore(folded, first.start));
    if (isNewMatter) return groups;
    if (!ledOrMarked.test(folded.slice(clock.start, clock.end)) && !stands(clock)) return groups;
    const tokens = [...first.tokens, ...second.tokens];
    return [{ tokens, start: first.start, end: second.end, places: [...first.places, ...second.places] }];
  };
}

function lineBefore(folded: string, start: number): string {
  return folded.slice(folded.slice(0, start).lastIndexOf('\n') + 1, start);
}

function isClock({ tokens }: TokenGroup): boolean {
  return tokens.every(({ kind }) => kind === 'clock');
}

function isLooseDay({ tokens }: TokenGroup): boolean {
  return tokens.every((token) => token.kind === 'day' || (token.kind === 'weekday' && !token.short));
}

/** "tomorrow", which is hardly ever part of a name. */
function isNear({ tokens }: TokenGroup): boolean {
  return tokens.every((token) => token.kind === 'day' && !token.dated);
}
