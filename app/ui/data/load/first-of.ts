import { type ListPart, listPart, type Part } from '../../../../common/list-part.ts';

type Read<Item> = (part: Part) => Promise<Item[]>;

const mostTries = 4;

/**
 * The first `count` of a list, of which the runtime gives at most `most` at once; some may be `known`. Each part begins with
 * the end of the one before. Where that is gone, entries have left the list and as many would be passed over: it is read anew.
 */
export async function firstOf<Item>(
  read: Read<Item>,
  count: number,
  most: number,
  idOf: (item: Item) => string,
  known: readonly Item[] = [],
): Promise<ListPart<Item>> {
  let found = new Map(known.map((item) => [idOf(item), item]));
  let end = known.length;
  for (let tries = 1; found.size <= count; ) {
    const skip = Math.max(0, end - 1);
    const limit = Math.min(most, count - found.size + 2);
    const part = await read(skip > 0 ? { limit, skip } : { limit });
    const [first] = part;
    if (end > 0 && tries < mostTries && !(first && found.has(idOf(first)))) {
      found = new Map();
      end = 0;
      tries++;
      continue;
    }
    for (const item of part) found.set(idOf(item), item);
    end = skip + part.length;
    if (part.length < limit) break;
  }
  return listPart([...found.values()], count);
}

/** The whole of a list that doesn't grow with the company, such as one of some days. Its first part may be there already. */
export async function allOf<Item>(
  read: Read<Item>,
  limit: number,
  idOf: (item: Item) => string,
  first?: Item[],
): Promise<Item[]> {
  if (first && first.length < limit) return first;
  return (await firstOf(read, Infinity, limit, idOf, first)).items;
}
