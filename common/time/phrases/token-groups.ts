import type { Placed, Token } from './tokens.ts';
import { partOfDayWords } from './words.ts';

/** The tokens of one phrase, with its offsets in the folded text. */
export interface TokenGroup {
  tokens: Token[];
  start: number;
  end: number;
}

const maxGap = 30;
const joiningWords = new Set(['', ...'am on um at den the t'.split(' '), ...partOfDayWords]);

export function groupTokens(tokens: Placed[], folded: string): TokenGroup[] {
  const groups: TokenGroup[] = [];
  for (const token of tokens) {
    const group = groups.at(-1);
    if (group && mayJoin(group.tokens, token) && isJoiningText(folded.slice(group.end, token.start))) {
      group.tokens.push(token);
      group.end = token.end;
    } else {
      groups.push({ tokens: [token], start: token.start, end: token.end });
    }
  }
  return groups;
}

export function isDated(token: Token): boolean {
  return token.kind === 'day' && token.dated === true;
}

/** A phrase has one clock time and one day, which a weekday may announce: "Montag, 5. Mai". */
function mayJoin(group: Token[], token: Token): boolean {
  if (token.kind === 'exact' || group[0]?.kind === 'exact') return false;
  if (token.kind === 'clock') return group.every(({ kind }) => kind !== 'clock');
  return group.every(({ kind }) => kind === 'clock' || (kind === 'weekday' && isDated(token)));
}

function isJoiningText(gap: string): boolean {
  return gap.length <= maxGap && gap.split(/[\s,]+/).every((word) => joiningWords.has(word));
}
