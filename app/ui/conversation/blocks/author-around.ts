import { closestTo } from '../../controls/listen.ts';

/** Who wrote the message that an event happened in. */
export function authorAround(event: Event): string | undefined {
  return closestTo(event, '[data-author]')?.dataset.author;
}
