import { closestTo } from './listen.ts';

/** Whose words a path stands in, and at which PC they were written, where that is known. */
export interface WrittenBy {
  author?: string;
  pc?: string;
}

/** For what happens within a message. */
export function writtenAround(event: Event): WrittenBy {
  const { author, pc } = closestTo(event, '[data-author]')?.dataset ?? {};
  return { author, pc };
}
