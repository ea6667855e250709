import type { Part } from '../../common/list-part.ts';

const readAtOnce = 200;
/** Nothing else goes on meanwhile. */
const mostHidden = 2000;

/**
 * A part of a list of which its reader may see only some: `skip` counts what they saw. A list that was cut first and
 * looked through afterwards would seem to end there.
 */
export function seenPart<Item, Seen>(
  read: (part: Required<Part>) => readonly Item[],
  see: (item: Item) => Seen | undefined,
  { skip = 0, limit }: Part,
): Seen[] {
  const end = skip + limit;
  const seen: Seen[] = [];
  let looked = 0;
  // Most readers see all, and need no second look.
  for (
    let size = Math.min(end, readAtOnce);
    seen.length < end && looked - seen.length < mostHidden;
    size = readAtOnce
  ) {
    const found = read({ skip: looked, limit: size });
    seen.push(...found.flatMap((item) => see(item) ?? []));
    looked += size;
    if (found.length < size) break;
  }
  return seen.slice(skip, end);
}
