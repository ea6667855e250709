import type { Part } from '../../../../common/list-part.ts';

/** The whole of a list that doesn't grow with the company, such as one of some days. Its first part may be there already. */
export async function allOf<Item>(
  read: (part: Part) => Promise<Item[]>,
  limit: number,
  first?: readonly Item[],
): Promise<Item[]> {
  const items = [...(first ?? (await read({ limit })))];
  for (let skip = limit; items.length === skip; skip += limit) items.push(...(await read({ limit, skip })));
  return items;
}
