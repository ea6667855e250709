import { listText } from './present-texts.ts';

/** "a.md, b.md and 3 more" */
export function firstListed(texts: readonly string[], max = 8): string {
  const more = texts.length - max;
  return listText(more > 0 ? [...texts.slice(0, max), `${more} more`] : texts);
}
