import { type ListPart, listPart, type Part } from '../../../../common/list-part.ts';

/** The first `count` of a list, of which the runtime gives at most `most` at once. */
export async function firstOf<Item>(
  read: (part: Part) => Promise<Item[]>,
  count: number,
  most: number,
): Promise<ListPart<Item>> {
  const items: Item[] = [];
  while (items.length <= count) {
    const limit = Math.min(most, count + 1 - items.length);
    const part = await read(items.length > 0 ? { limit, skip: items.length } : { limit });
    items.push(...part);
    if (part.length < limit) break;
  }
  return listPart(items, count);
}
