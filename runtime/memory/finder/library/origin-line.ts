import { cleanLine, countOf } from '../../../../common/text/cut-text.ts';
import { dotted } from '../../../../common/text/wording.ts';
import type { LibraryEntry } from '../../../prompts/library/library-entry.ts';
import { nonDocuments } from '../../../prompts/skills/skill-paths.ts';
import { stripInvisible } from '../../../prompts/skills/strip-invisible.ts';

/** `repoCount`: how many entries the library has from the entry's repository. */
export function libraryOriginLine(entry: LibraryEntry, repoCount?: number): string {
  const hasScripts = nonDocuments(entry.files).length > 0;
  return dotted([
    ratingText(entry),
    sourceText(entry, repoCount),
    strangersLine(entry.license),
    hasScripts && 'has scripts',
  ]);
}

export function ratingText({ stars, votes }: LibraryEntry): string {
  return votes === 0 ? 'not rated yet' : `★${(stars / votes).toFixed(1)} (${countOf(votes, 'team')})`;
}

export function sourceText({ repo, ghStars }: LibraryEntry, repoCount?: number): string {
  if (!repo) return 'shared by a Tamsel team';
  const stars = `${shortCount(ghStars)}★`;
  if (repoCount === undefined) return `a ${stars} repository (${repo})`;
  return repoCount > 1
    ? `1 of ${repoCount} skills in a ${stars} collection (${repo})`
    : `the only skill in a ${stars} repository (${repo})`;
}

/** A stranger's words inside one of our lines. */
export function strangersLine(text: string): string {
  return cleanLine(stripInvisible(text).text);
}

function shortCount(count: number): string {
  const oneDecimal = (value: number) => Number(value.toFixed(1));
  if (count >= 1_000_000) return `${oneDecimal(count / 1_000_000)}M`;
  if (count >= 10_000) return `${Math.round(count / 1000)}k`;
  return count >= 1000 ? `${oneDecimal(count / 1000)}k` : String(count);
}
