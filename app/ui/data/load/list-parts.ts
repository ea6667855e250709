import { type ListPart, listPart } from '../../../../common/list-part.ts';

type ReadPart<Item> = (part: { limit: number; skip?: number }) => Promise<Item[]>;

/** The first `count` of a list, of which the runtime gives at most `most` at once. */
export async function firstOf<Item>(read: ReadPart<Item>, count: number, most: number): Promise<ListPart<Item>> {
  return listPart(await readUpTo(read, count + 1, most), count);
}

/** The whole of a list that doesn't grow with the company, such as one of some days. */
export function allOf<Item>(read: ReadPart<Item>, atOnce: number): Promise<Item[]> {
  return readUpTo(read, Infinity, atOnce);
}

async function readUpTo<Item>(read: ReadPart<Item>, count: number, most: number): Promise<Item[]> {
  const items: Item[] = [];
  while (items.length < count) {
    const limit = Math.min(most, count - items.length);
    const part = await read(items.length > 0 ? { limit, skip: items.length } : { limit });
    items.push(...part);
    if (part.length < limit) break;
  }
  return items;
}
