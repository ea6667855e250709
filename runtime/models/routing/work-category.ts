import { isWorkCategory, type WorkCategory } from '../../../common/models/work-categories.ts';
import { categoryRules } from './category-words.ts';

const readLength = 4000;
const decidingScore = 2;

const rules = categoryRules.map(({ words, beginnings, ...rule }) => {
  const terms = [...(words?.split(' ').map((word) => `${word}$`) ?? []), ...(beginnings?.split(' ') ?? [])];
  return { ...rule, terms: terms.length > 0 ? new RegExp(`^(?:${terms.join('|')})`) : undefined };
});

/** A mode made for one kind of work decides. Chat and management can be about anything, so there the text does. */
export function workCategory(modeCategory: string, text: string | undefined): WorkCategory {
  const isOpen = modeCategory === 'chat' || (modeCategory === 'manager-planner' && text !== undefined);
  return !isOpen && isWorkCategory(modeCategory) ? modeCategory : (categoryFromText(text ?? '') ?? 'chat');
}

/** Nothing unless one category is clearly ahead. */
function categoryFromText(text: string): WorkCategory | undefined {
  const end = text.slice(-readLength).toLowerCase();
  const words = end.match(/[\p{L}\p{N}]+/gu) ?? [];
  const scores = new Map<WorkCategory, number>();
  for (const { category, weight, max = 3, terms, parts } of rules) {
    const matches: string[] = (parts && end.match(parts)) ?? [];
    for (const word of words) {
      const term = terms?.exec(word)?.[0];
      if (term) matches.push(term);
    }
    if (matches.length === 0) continue;
    const count = weight === 1 ? new Set(matches).size : matches.length;
    scores.set(category, (scores.get(category) ?? 0) + weight * Math.min(count, max));
  }
  const [first, second] = [...scores].sort((a, b) => b[1] - a[1]);
  return first && first[1] >= decidingScore && first[1] !== second?.[1] ? first[0] : undefined;
}
